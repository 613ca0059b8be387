/** What an object is, in one quiet line under its title. */
import { ChevronDown, RefreshCw } from "lucide-react"
import { Fragment, type ReactNode } from "react"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import { setPropertiesToggled } from "#data/prefs/editorPrefs.ts"
import { translate } from "#model/i18n/translate.ts"
import { visibleProperties } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { isLabelProperty } from "#model/objects/propertyKinds.ts"
import { iterationDays, selectedOptions } from "#model/objects/propertyValues.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { TagChip, useLiveTags } from "../links/Tags.tsx"
import { ClassLabel } from "./ClassLabel.tsx"
import { LabelValue } from "./LabelValue.tsx"
import { DayPeriodInline } from "./PeriodButtons.tsx"

/**
 * Gathers the filled parts of the object into named segments, drops those without content and puts
 * a divider between the rest. The button at the end calls setPropertiesToggled with false to ask
 * for the expanded view.
 */
export const CollapsedMeta = ({ object }: { readonly object: ObjectRecord }) => {
  // Read even when the tags are hidden, since a hook has to run on every render; `tags` below
  // decides whether they show.
  const liveTags = useLiveTags(object)
  const { properties } = object
  const day = dailyNoteDay(object)
  const visible = visibleProperties(object)
  const shows = (kind: string) => visible.some(property => property.kind === kind)
  // A label property without a chosen option has a length of 0 and drops out, so no empty value
  // appears in the line.
  const labels = visible
    .filter(isLabelProperty)
    .filter(property => selectedOptions(properties, property).length)
  const tags = shows("tags") ? liveTags : []
  // A hidden property yields an empty list and so a count of 0, the same as one without days;
  // either way the segment is left out.
  const { length: iterations } = shows("iteration") ? iterationDays(properties) : []
  // The order of the keys is the order on screen, and a part without content is falsy. With two
  // tags, no day and no iterations, type and tags remain, with one divider between them. The type
  // is an element for every object, so it comes first and has no divider before it.
  const segments: Record<string, ReactNode> = {
    type: (
      <>
        <ClassLabel object={object} outlined />
        {labels.map(property => (
          <LabelValue key={property.id} plain object={object} property={property} />
        ))}
      </>
    ),
    day: day && <DayPeriodInline date={day} />,
    tags: tags.length > 0 && tags.map(id => <TagChip key={id} id={id} />),
    iterations: iterations > 0 && (
      <span className="inline-flex items-center gap-1.5">
        <RefreshCw aria-hidden className="size-3.5" />
        {translate("propertyList.iterations", { count: iterations })}
      </span>
    ),
  }
  return (
    <div
      data-meta=""
      data-collapsed=""
      className="group/meta flex flex-wrap items-center gap-x-2.5 gap-y-1 text-compact text-muted-foreground touch:gap-x-1.5"
    >
      {Object.entries(segments)
        .filter(([, content]) => content)
        .map(([name, content], index) => (
          <Fragment key={name}>
            {index > 0 && <span aria-hidden className="h-3 w-px bg-border" />}
            {content}
          </Fragment>
        ))}
      <IconButton
        size="sm"
        label={translate("propertyList.expand")}
        keys={shortcutHint("pageProps")}
        aria-expanded={false}
        onClick={() => setPropertiesToggled(object.id, false)}
        className="opacity-0 group-hover/meta:opacity-100 focus-visible:opacity-100 touch:-mx-3 touch:-my-2 touch:opacity-100"
      >
        <ChevronDown aria-hidden className="size-3.5" />
      </IconButton>
    </div>
  )
}
