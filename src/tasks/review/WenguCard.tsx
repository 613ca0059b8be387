/** The daily review on the page of a day: notes that were worked on again, and new notes. */
import { useTimeZone, useToday } from "#model/dates/useToday.ts"
import "../day/dayTasks.css"
import { Check, Sprout } from "lucide-react"
import { useState } from "react"
import { devicePref, textCodec } from "#data/prefs/preference.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { markOverflow } from "#shared/controls/markOverflow.ts"
import { notesOfDay } from "../activity/daySummary.ts"
import { NoteLinks } from "../activity/NoteLinks.tsx"
import { type DayCount, foldLimit, foldList, reviewLevel, reviewTargets } from "./reviewStats.ts"

/** A preference that is true only while its stored text is `word`. Otherwise it stores "open". */
const switchedBy = (key: string, word: string) =>
  devicePref<boolean>(
    key,
    textCodec({ parse: text => text === word, serialize: isOn => (isOn ? word : "open") }),
  )

/**
 * True means closed, although the key ends in "open". Stored text other than "closed" reads as
 * false, and the card then starts open.
 */
const closedPref = switchedBy("plenk-os:wengu-open", "closed")

/**
 * The keys are those of `DayCount`, so one `group` finds its preference, its target and its
 * heading. Each list remembers its fold separately.
 */
const foldPrefs = {
  iterated: switchedBy("plenk-os:wengu-fold:iterated", "folded"),
  created: switchedBy("plenk-os:wengu-fold:created", "folded"),
} as const

/**
 * Stands in for both lists when the day has no notes, and for a single list when only that one is
 * empty. The text names both targets in either case.
 */
const EmptyNote = () => {
  const text = translate("wengu.empty", {
    created: reviewTargets.created,
    iterated: reviewTargets.iterated,
  })
  return (
    <p title={text} className="min-w-0 flex-1 truncate px-1.5 text-xs text-muted-foreground">
      {text}
    </p>
  )
}

/**
 * With a label, the check is announced as an image. Without one it is hidden from screen readers,
 * as in a list's heading, where the count and target already stand beside it.
 */
const MetMark = ({ label }: { readonly label?: string }) => (
  <Check
    {...(label ? { role: "img", "aria-label": label } : { "aria-hidden": true })}
    className="size-3.5 flex-none text-callout-tip"
  />
)

interface WenguGroupProps {
  readonly group: keyof DayCount
  readonly objects: readonly ObjectRecord[]
}

/** Longer lists, as after an import, are shown only on request, since the day's text comes below them. */
const mostUnasked = 30

const WenguGroup = ({ group, objects }: WenguGroupProps) => {
  // Read only for the initial state. Later presses are held in `chosen`, which stays null until
  // the button is used.
  const [wasFolded] = useState(foldPrefs[group].read)
  const [chosen, setFolded] = useState<boolean | null>(null)
  // A choice made here wins over both defaults. With nothing chosen and no stored fold, 30 notes
  // start open and 31 start folded. Pressing the button then sets `chosen` to false, and the 31
  // stay open.
  const isFolded = chosen ?? (wasFolded || objects.length > mostUnasked)
  const { shown, rest, foldable } = foldList(objects, isFolded)
  const target = reviewTargets[group]
  return (
    // Marked again with each list, since notes that come in later don't change the size of the row.
    <section
      ref={row => markOverflow(row)}
      data-wengu-group={group}
      className="wengu-group touch:fade-ends"
    >
      <h3 className="flex h-5.5 flex-none items-center gap-1.5 px-1.5 text-xs font-medium text-muted-foreground">
        {translate(`wengu.${group}`)}
        <span className="font-normal tabular-nums">
          {formatNumber(objects.length)}/{formatNumber(target)}
        </span>
        {objects.length >= target && <MetMark />}
      </h3>
      {objects.length === 0 && <EmptyNote />}
      <NoteLinks dense objects={shown} className="contents" />
      {foldable && (
        <Button
          look="quiet"
          size="sm"
          className="-my-0.75 flex-none text-muted-foreground touch:my-0"
          onClick={() => {
            setFolded(!isFolded)
            // Unfolding stores "open", which can't outweigh the limit later. Closing the card
            // unmounts the list and drops `chosen`, so a list of 31 is folded again on reopening.
            foldPrefs[group].write(!isFolded)
          }}
        >
          {isFolded
            ? translate("wengu.showMore", { count: rest })
            : translate("wengu.showLess", { count: foldLimit })}
        </Button>
      )}
    </section>
  )
}

interface WenguCardProps {
  readonly date: string
  readonly today: string
  readonly iterated: readonly ObjectRecord[]
  readonly created: readonly ObjectRecord[]
}

const WenguCard = ({ date, today, iterated, created }: WenguCardProps) => {
  const [isClosed, setClosed] = useState(closedPref.read)
  // The mark in the header needs level 3 for the day, whereas each list compares its own count
  // with its own target.
  const isMet = reviewLevel({ iterated: iterated.length, created: created.length }) === 3
  const summary = translate("wengu.summary", {
    iterated: iterated.length,
    iteratedTarget: reviewTargets.iterated,
    created: created.length,
    createdTarget: reviewTargets.created,
  })
  return (
    <section aria-label={translate("wengu.title")} data-wengu={date} className="day-tasks">
      <header className="day-tasks-head">
        <button
          type="button"
          aria-expanded={!isClosed}
          className="day-tasks-toggle"
          onClick={() => {
            setClosed(!isClosed)
            closedPref.write(!isClosed)
          }}
        >
          <Sprout aria-hidden />
          {translate("wengu.title")}
          {/* The headings of the two lists say the same. */}
          <span className={isClosed ? "day-tasks-summary" : "sr-only"}>{summary}</span>
        </button>
        {isMet && <MetMark label={translate(date === today ? "wengu.metToday" : "wengu.metDay")} />}
      </header>
      {!isClosed && (
        <div className="wengu-groups">
          {iterated.length + created.length === 0 ? (
            <EmptyNote />
          ) : (
            <>
              <WenguGroup group="iterated" objects={iterated} />
              <WenguGroup group="created" objects={created} />
            </>
          )}
        </div>
      )}
    </section>
  )
}

/** Hidden for days that are still to come. */
export const WenguHost = ({ date }: { readonly date: string }) => {
  // The result isn't used: the call renders this again when the language changes, since
  // `translate` isn't given one.
  useLanguage()
  const today = useToday()
  useTimeZone()
  // A store hook is called in here, so this has to stay above the early return: React needs the
  // same hooks in each render.
  const notes = notesOfDay(
    useOutlineStore(({ objects }) => objects),
    date,
  )
  // Compared as text, which follows the calendar only while both days are written year first with
  // padded numbers: "2025-03-09" comes before "2025-03-10". Today itself is shown.
  if (date > today) return null
  return <WenguCard date={date} today={today} iterated={notes.iterated} created={notes.created} />
}
