/** The objects that a property points at, and the line of chips on a card. */
import { X } from "lucide-react"
import type { ReactNode } from "react"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { itemSeparator } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { propertyLabel } from "#model/objects/classLabels.ts"
import { classProperties, customProperties } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import {
  isLabelProperty,
  isObjectProperty,
  type PropertyDefinition,
} from "#model/objects/propertyKinds.ts"
import { linkedObjectStates } from "#model/objects/propertyLinks.ts"
import { linkedIdsOf, selectedOptions, tagsOf } from "#model/objects/propertyValues.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { LabelChip } from "./LabelChip.tsx"
import { propertyValueText } from "./propertyText.ts"

interface MissingObjectChipProps {
  /** The last known title. */
  readonly title: string
  readonly onRemove?: () => void
  /**
   * Gets the translated text of the chip, not the bare title.
   */
  readonly removeLabel?: (chipText: string) => string
}

/**
 * The button exists only with onRemove. It has no width until the chip is hovered or the button
 * has the keyboard focus, so it can still be reached with Tab.
 */
export const MissingObjectChip = ({ title, onRemove, removeLabel }: MissingObjectChipProps) => {
  const text = translate("objects.missingLink", { title })
  return (
    <HintTooltip label={translate("objects.missingLinkHint")}>
      {/* biome-ignore lint/a11y: a press must not reach the row or card that the chip lies on. */}
      <span
        data-missing-object={title}
        className="group/missing inline-flex h-5 max-w-full items-center rounded-sm border border-dashed border-control/60 px-1.5 text-xs text-muted-foreground"
        onClick={event => {
          // A click on the button passes through here after onRemove has run, so one pair of calls
          // covers the whole chip. Preventing the default also keeps a link around the chip from
          // being followed.
          event.preventDefault()
          event.stopPropagation()
        }}
      >
        <span className="truncate">{text}</span>
        {onRemove && (
          <button
            type="button"
            aria-label={removeLabel?.(text)}
            className="w-0 overflow-hidden rounded-xs group-hover/missing:ms-1 group-hover/missing:w-3.5 focus-visible:ms-1 focus-visible:w-3.5"
            onClick={onRemove}
          >
            <X aria-hidden className="size-3" />
          </button>
        )}
      </span>
    </HintTooltip>
  )
}

interface LinkedObjectsProps {
  readonly object: Pick<ObjectRecord, "properties">
  readonly property: Pick<PropertyDefinition, "id">
  /** Shows titles as plain text, without links. */
  readonly plain?: boolean
  /** Draws objects that are in the trash or unknown. Without it these objects aren't shown. */
  readonly goneTitle?: (id: string) => ReactNode
}

/**
 * Objects that are gone are filtered out before the separators are set. If the first of three is
 * gone and goneTitle isn't given, the second gets index 0 and so no separator before it.
 */
export const LinkedObjects = ({
  object: { properties },
  property,
  plain = false,
  goneTitle,
}: LinkedObjectsProps) => {
  // Selects the whole map, so that a changed title or a deleted object shows here at once.
  const objects = useOutlineStore(state => state.objects)
  return linkedObjectStates(linkedIdsOf(properties, property), objects, properties.missingLinks)
    .filter(({ kind }) => goneTitle || kind !== "gone")
    .map(({ kind, id, title }, index) => (
      <span key={id}>
        {index > 0 && itemSeparator()}
        {kind === "missing" && <MissingObjectChip title={title} />}
        {kind === "gone" && goneTitle?.(id)}
        {kind === "object" &&
          (plain ? (
            title
          ) : (
            <ObjectLink objectId={id} className="underline-offset-4 hover:underline">
              {title}
            </ObjectLink>
          ))}
      </span>
    ))
}

interface CardChipsProps {
  readonly object: ObjectRecord
  /** The ids of the shown columns. */
  readonly columns: readonly string[]
  /** A property that is already shown elsewhere on the card. */
  readonly skip?: string
  /**
   * Called only for the tags that are drawn, at most three.
   */
  readonly titleOf: (tagId: string) => string
  /**
   * Tags for which this is false are dropped before the three are counted, so they take no place
   * from others.
   */
  readonly liveTag: (tagId: string) => boolean
}

/**
 * Gathers labels, texts and tags, and draws them in this order in a single line that is cut at its
 * edge. What comes later is therefore the first to vanish on a narrow card.
 */
export const CardChips = ({ object, columns, skip, titleOf, liveTag }: CardChipsProps) => {
  const { properties, objectClassId } = object
  const language = useLanguage()
  // Columns name properties with a prefix: the property "status" is shown if the columns contain
  // "p:status".
  const isShown = ({ id }: PropertyDefinition) => id !== skip && columns.includes(`p:${id}`)
  // The keys have the same prefix as the columns, so a column can be looked up as it is.
  const propertyById = new Map(classProperties(objectClassId).map(each => [`p:${each.id}`, each]))
  // Goes through the columns, so labels follow their order. Columns that aren't a label property,
  // such as "tags", add nothing.
  const labels = columns.flatMap(column => {
    const property = propertyById.get(column)
    const isLabel = property && isShown(property) && isLabelProperty(property)
    return isLabel ? selectedOptions(properties, property) : []
  })
  const tags = columns.includes("tags") ? tagsOf(object).filter(liveTag) : []
  // Unlike the labels, these follow the order in which the class lists its properties, and only
  // custom ones are taken.
  const texts = customProperties(objectClassId)
    .filter(isShown)
    .flatMap((property): { property: PropertyDefinition; text: ReactNode }[] => {
      // Already among the labels above, and would otherwise appear twice.
      if (isLabelProperty(property)) return []
      if (!isObjectProperty(property)) {
        const text = propertyValueText(object, property, language)
        // Without its name, nobody knows what a number or a tick means.
        const isNamed = property.kind === "number" || property.kind === "checkbox"
        // A number property labelled "Pages" with the text 12 becomes "Pages 12", while a property
        // of another kind shows its text alone. An empty text adds no entry.
        return text
          ? [{ property, text: isNamed ? `${propertyLabel(property)} ${text}` : text }]
          : []
      }
      // The ids are checked first because an element counts as content even when it draws nothing,
      // and the entry would keep the line from being left out.
      return linkedIdsOf(properties, property).length > 0
        ? [{ property, text: <LinkedObjects plain object={object} property={property} /> }]
        : []
    })
  // Without this, a card with nothing to show would still have an empty line of full height. It
  // must come after the hook above.
  if (!labels.length && !tags.length && !texts.length) return null
  return (
    // The first chips can be read whole; the rest fades out at the edge.
    <div
      data-card-chips=""
      className="flex h-5 items-center gap-1.5 overflow-hidden mask-r-from-[calc(100%-1.25rem)] text-xs/5 *:flex-none"
    >
      {labels.map(option => (
        <LabelChip key={option.id} option={option} />
      ))}
      {texts.map(({ property, text }) => (
        <span key={property.id} className="max-w-2/3 truncate text-muted-foreground">
          {text}
        </span>
      ))}
      {tags.slice(0, 3).map(id => (
        <span key={id} className="max-w-2/3 truncate text-type-tag-text">
          #{titleOf(id)}
        </span>
      ))}
    </div>
  )
}
