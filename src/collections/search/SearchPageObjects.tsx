/*
 * Renders ranked objects as a windowed list of links. The length, row height and keys of the list
 * go to `useVirtualWindow`, which returns the rows to draw and the heights of two hidden spacers
 * that stand in for the rest. A row shows the object's title, followed by the alias if the entry
 * carries one, or else by the label of its class.
 */
import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { translate } from "#model/i18n/translate.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import type { RankedObject } from "#model/titles/objectNames.ts"
import { useHasFinePointer, useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { HitText } from "../hits/HitText.tsx"
import { useVirtualWindow } from "../lists/useVirtualWindow.ts"

/**
 * Handed to `HitText` for titles and aliases alike.
 */
const snippetContext = 40
const rowHeights = { pointer: 34, finger: 44 }

interface SearchPageObjectsProps {
  readonly found: readonly RankedObject[]
  readonly query: string
}

/** The notes whose names hold the query: for a single letter, most of a library. */
export const SearchPageObjects = ({ found, query }: SearchPageObjectsProps) => {
  const isPhoneWidth = useIsPhoneWidth()
  const hasFinePointer = useHasFinePointer()
  // The low rows need both a fine pointer and a wide window: a phone-wide window with a mouse
  // still gets 44.
  const height = hasFinePointer && !isPhoneWidth ? rowHeights.pointer : rowHeights.finger
  const { ref, items, before, after } = useVirtualWindow({
    count: found.length,
    // The links take the same height in their style. If the two differed, the spacers would no
    // longer match the rows they replace.
    sizeOf: () => height,
    keyOf: index => found[index]!.object.id,
  })
  return (
    <div ref={ref}>
      <div aria-hidden style={{ height: before }} />
      {items
        .flatMap(({ index }) => found[index] ?? [])
        .map(({ object, alias }) => (
          <ObjectLink
            key={object.id}
            objectId={object.id}
            data-search-page-object={object.title}
            style={{ height }}
            className="menu-row -mx-2.5 min-h-0! hover:bg-accent"
          >
            <ObjectIcon
              object={object}
              className={`flex-none ${classIconColor(object.objectClassId)}`}
            />
            <span className="min-w-0 truncate">
              <HitText path text={object.title} query={query} context={snippetContext} />
            </span>
            <span className="row-note">
              {alias ? (
                <>
                  {translate("formatToolbar.alias")}{" "}
                  <HitText text={alias} query={query} context={snippetContext} />
                </>
              ) : (
                classLabel(object.objectClassId)
              )}
            </span>
          </ObjectLink>
        ))}
      <div aria-hidden style={{ height: after }} />
    </div>
  )
}
