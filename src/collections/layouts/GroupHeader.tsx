/*
 * Draws the heading of one group of a view, with its fold button and an optional box that picks
 * the whole group, and the control that adds objects to the group. Nothing here holds state:
 * folding, picks and the open title field come in as props, and presses go back to the caller
 * through callbacks. `GroupHeader` draws its name through `GroupName`, which is exported for use
 * on its own.
 */
import { ChevronRight, Plus } from "lucide-react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import type { TitleAnswer } from "#data/objects/byTitle.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { Button } from "#shared/controls/Button.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { LabelChip } from "#shared/objectDisplay/LabelChip.tsx"
import { createInSeries, NewTitleField } from "../controls/NewTitleField.tsx"
import { triState } from "../lists/rowSelection.ts"
import { groupWords, type ViewGroup } from "../views/viewGroups.ts"
import { PickBox, type RowPicks } from "./rowPicks.tsx"

interface GroupHeaderProps {
  readonly group: ViewGroup
  readonly isCollapsed: boolean
  readonly onCollapse: (key: string) => void
  /**
   * Without it, the header has no box and keeps no room for one.
   */
  readonly pick?: RowPicks | undefined
}

interface GroupNameProps {
  readonly group: ViewGroup
}

/** The name of a group. Options and classes look as they do on the objects. */
export const GroupName = ({ group: { preset, label, color = "gray" } }: GroupNameProps) => {
  // An option is drawn as the chip itself. The `in` checks tell the kinds of preset apart, and a
  // group of neither kind shows its plain label.
  if (preset && "option" in preset) {
    return <LabelChip option={{ id: preset.option, name: label, color }} />
  }
  return (
    <>
      {preset && "classId" in preset && (
        <ClassIcon
          classId={preset.classId}
          className={classNames("size-3.5 flex-none", classIconColor(preset.classId))}
        />
      )}
      <span className="truncate">{label}</span>
    </>
  )
}

export const GroupHeader = ({ group, isCollapsed, onCollapse, pick }: GroupHeaderProps) => {
  // The default applies to `undefined` alone, so a given total of 0 stays 0, whatever number of
  // objects is at hand.
  const { key, objects, total = objects.length } = group
  useLanguage()
  // An object listed twice is picked once: objects a, a, b give the ids a, b, though the heading
  // says 3 when the group gives no total.
  const ids = [...new Set(objects.map(({ id }) => id))]
  const state = pick ? triState(pick.selected, ids) : false
  // A press on the box clears the picks only if the state is exactly `true`; a partly picked group
  // gets the rest picked instead. While the group is folded the box goes, but its span stays, so
  // the chevron doesn't shift.
  return (
    <div className="pick-host flex h-9 items-center gap-1.5">
      {pick && (
        <span className="flex w-4 flex-none">
          {!isCollapsed && ids.length > 0 && (
            <PickBox
              label={translate("batchTrash.selectGroup", { group: groupWords(group) })}
              checked={state}
              onPick={() => pick.set(ids, state !== true, true)}
            />
          )}
        </span>
      )}
      <button
        type="button"
        aria-expanded={!isCollapsed}
        onClick={() => onCollapse(key)}
        className="-ms-1 inline-flex h-7 min-w-0 items-center gap-1.5 rounded-sm px-1 font-medium hover:bg-accent touch:h-9"
      >
        <ChevronRight
          aria-hidden
          className={classNames(
            "size-3.5 flex-none text-muted-foreground transition-transform",
            !isCollapsed && "rotate-90",
          )}
        />
        <GroupName group={group} />
        <span className="text-xs font-normal text-muted-foreground tabular-nums">
          {formatNumber(total)}
        </span>
      </button>
    </div>
  )
}

// A field that makes one object after another in a group of a view

interface NewItemFieldProps {
  readonly group: ViewGroup
  /** Whether this group has its field open. Only one group of a view has. */
  readonly active: boolean
  readonly onStart: () => void
  readonly onDone: () => void
  readonly onCreate: (group: ViewGroup, title: string) => Promise<TitleAnswer>
  readonly wide?: boolean
}

export const NewItemField = ({
  group,
  active,
  onStart,
  onDone,
  onCreate,
  wide = false,
}: NewItemFieldProps) => {
  if (!active) {
    return (
      <Button
        look="quiet"
        size="sm"
        className="font-normal! text-muted-foreground"
        onClick={onStart}
      >
        <Plus aria-hidden className="size-3.5" />
        {translate("notesDb.newHere")}
      </Button>
    )
  }
  // The group is named only if it has both a preset and a label; otherwise the general wording is
  // used.
  const placeholder =
    group.preset && group.label
      ? translate("notesDb.newIn", { value: groupWords(group) })
      : translate("notesDb.newTitle")
  return (
    <NewTitleField
      label={placeholder}
      placeholder={placeholder}
      onCreate={createInSeries(title => onCreate(group, title))}
      onLeave={onDone}
      className={wide ? "h-7! w-full" : "h-7! w-80!"}
    />
  )
}
