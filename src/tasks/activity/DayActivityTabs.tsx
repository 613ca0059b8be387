/*
 * Shows one group of a day's activity at a time, with a control to switch between the groups that
 * have entries. The activity first passes through a hook that can hold back rows, and the counts,
 * the choice of the group and the lists all use what that hook returns. The group that the user
 * picks lives in component state and in a device preference, so it carries over to other days.
 * Done tasks are drawn by a component that the caller hands in, while changed notes are links in a
 * grid that grows on request.
 */
import { Info } from "lucide-react"
import { type ComponentType, useRef, useState } from "react"
import { devicePref, jsonCodec } from "#data/prefs/preference.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { Button } from "#shared/controls/Button.tsx"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { useSteadyRows } from "#shared/controls/useSteadyRows.ts"
import { LongList } from "../rows/LongList.tsx"
import {
  type DayGroup,
  type DaySummary,
  type DoneItem,
  dayGroups,
  pickDayGroup,
} from "./daySummary.ts"
import { NoteLinks } from "./NoteLinks.tsx"

const shownAtFirst = 12
const shownMore = 36

interface DayActivityGridProps {
  readonly kind: string
  readonly objects: readonly ObjectRecord[]
}

const DayActivityGrid = ({ kind, objects }: DayActivityGridProps) => {
  // The count grows in steps and may pass the length: with 50 notes it goes 12, 48, 84, and at 84
  // the slice ends at 50 and the button is gone. Switching to the other group unmounts the grid,
  // so it starts at 12 again.
  const [count, setCount] = useState(shownAtFirst)
  return (
    <div data-day-activity={kind}>
      <NoteLinks
        objects={objects.slice(0, count)}
        className="grid gap-x-2 md:grid-cols-[repeat(auto-fill,minmax(220px,1fr))]"
      />
      {objects.length > count && (
        <Button look="quiet" size="sm" className="mt-1" onClick={() => setCount(count + shownMore)}>
          {translate("journal.showMore")}
        </Button>
      )}
    </div>
  )
}

/**
 * A stored value that is no longer among the groups reads as null, which means no preference.
 */
const groupPref = devicePref<DayGroup | null>(
  "plenk-os:day-group",
  jsonCodec(value => dayGroups.find(group => group === value) ?? null),
)

const groupLabels = { done: "tasks.doneGroup", updated: "journal.updated" } as const

interface DayActivityTabsProps {
  readonly activity: DaySummary
  readonly DoneRow: ComponentType<{ readonly item: DoneItem }>
}

/** What happened on a day: the tasks that were done, or the notes that were changed. */
export const DayActivityTabs = ({ activity: latest, DoneRow }: DayActivityTabsProps) => {
  const list = useRef<HTMLDivElement>(null)
  // Tasks that one opens again leave. The key of this component names the day.
  const [activity = latest] = useSteadyRows(latest, "", list).values()
  // The read function itself is passed, so React calls it for the first render only.
  const [preferred, setPreferred] = useState(groupPref.read)
  // The preference is a wish: if its group is empty on this day, another one is shown and the
  // preference stays as it is. This return has to stay below the hooks, which must run in every
  // render.
  const shown = pickDayGroup(activity, preferred)
  if (!shown) return null
  const explanation = translate("journal.updatedExplanation")
  return (
    <>
      <div className="mb-2 flex items-center gap-2">
        <SegmentedControl
          label={translate("journal.dayTab")}
          value={shown}
          options={dayGroups
            .filter(group => activity[group].length > 0)
            .map(value => ({
              value,
              label: `${translate(groupLabels[value])} ${formatNumber(activity[value].length)}`,
            }))}
          onChange={group => {
            // The state redraws this component, and the written preference serves those that mount
            // later.
            setPreferred(group)
            groupPref.write(group)
          }}
        />
        {shown === "updated" && (
          <HintTooltip label={explanation}>
            <span role="img" aria-label={explanation} className="text-muted-foreground">
              <Info aria-hidden className="size-3.5" />
            </span>
          </HintTooltip>
        )}
      </div>
      {shown === "updated" ? (
        <DayActivityGrid kind="updated" objects={activity.updated} />
      ) : (
        <div ref={list} className="task-list">
          <LongList>
            {activity.done.map(item => (
              <DoneRow key={item.entry?.id ?? item.task.id} item={item} />
            ))}
          </LongList>
        </div>
      )}
    </>
  )
}
