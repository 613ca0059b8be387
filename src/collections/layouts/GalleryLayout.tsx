/** Cards with a cover and the first lines, as many beside each other as the width allows. */
import { memo, useLayoutEffect, useMemo, useState } from "react"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import type { TitleAnswer } from "#data/objects/byTitle.ts"
import { readCover } from "#model/links/iconsAndCovers.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { GalleryCover } from "#shared/objectDisplay/GalleryCover.tsx"
import { CardChips } from "#shared/objectDisplay/LinkedObjects.tsx"
import { useNotePreview } from "#shared/objectDisplay/notePreview.ts"
import { useVirtualWindow } from "../lists/useVirtualWindow.ts"
import type { ViewGroup } from "../views/viewGroups.ts"
import { GroupHeader, NewItemField } from "./GroupHeader.tsx"
import { CardTitle, OpenRightButton } from "./ObjectRows.tsx"
import { galleryColumnCount, galleryRows } from "./rowModel.ts"
import "./layouts.css"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"

interface GalleryCardProps {
  readonly object: ObjectRecord
  readonly columns: readonly string[]
  /** The property whose value the head of the group already says. */
  readonly skip?: string
  readonly titleOf: (id: string) => string
  readonly liveTag: (id: string) => boolean
  /**
   * Takes away the button that opens the object at the side and is passed on to the title. The
   * preview lines and the chips stay.
   */
  readonly readOnly?: boolean
}

/**
 * memo compares the props one by one, so a card is skipped only if titleOf, liveTag and columns
 * keep their identity between renders. What isn't named here (columns, skip, titleOf and liveTag)
 * goes on to CardChips unchanged.
 */
export const GalleryCard = memo(({ object, readOnly = false, ...chips }: GalleryCardProps) => {
  const { id, objectClassId, properties, lastUpdated } = object
  // A card without a cover and without a description lets its title be taller. The cover also
  // decides how far down the button at the right stands.
  const cover = readCover(object)
  // Articles and objects that aren't live ask for no preview. The hook below is still called for
  // them, since the order of hooks must not change, and gets this flag instead.
  const hasLines = isLive(object) && objectClassId !== classIds.article
  const lines = useNotePreview(id, lastUpdated, hasLines)
  // The button stands beside the link, not inside it, because a button nested in a link is invalid
  // HTML and its clicks would also reach the link. Preview lines of the kinds h1 to h4 are drawn
  // stronger than the rest.
  return (
    <div data-row={id} className="group/row relative h-50 min-w-0">
      <ObjectLink objectId={id} data-gallery-card={id} className="gallery-card">
        {cover && <GalleryCover cover={cover} />}
        <span className="grid grid-cols-1 min-h-0 content-start gap-1 p-3">
          <CardTitle
            object={object}
            readOnly={readOnly}
            isTall={!cover && !properties.description}
          />
          {properties.description && (
            <span className="truncate text-muted-foreground">{properties.description}</span>
          )}
          {lines?.map(({ kind, text }, index) => (
            <span
              key={index}
              lang={textLanguageHint(text)}
              className={classNames(
                "truncate font-text text-xs/5 text-muted-foreground",
                kind && /^h[1-4]$/.test(kind) && "font-medium text-foreground!",
              )}
            >
              {text}
            </span>
          ))}
          <CardChips object={object} {...chips} />
        </span>
      </ObjectLink>
      {!readOnly && (
        <OpenRightButton
          object={object}
          className={classNames(
            "absolute right-2 touch:right-0",
            cover ? "top-[74px] touch:top-16" : "top-2.5 touch:top-0",
          )}
        />
      )}
    </div>
  )
})

/**
 * The remaining card props are the same for the whole gallery. The object is set for each card,
 * and readOnly isn't passed, so cards here have their button.
 */
interface GalleryLayoutProps extends Omit<GalleryCardProps, "object" | "readOnly"> {
  readonly groups: readonly ViewGroup[]
  readonly collapsed: readonly string[]
  readonly canCreate: (group: ViewGroup) => boolean
  readonly onCollapse: (key: string) => void
  readonly onCreate: (group: ViewGroup, title: string) => Promise<TitleAnswer>
}

/**
 * Pixels. The gap must agree with the class gap-3 of the grid, which is 12 at the usual root font
 * size. Three cards side by side need 3 × 232 + 2 × 12 = 720.
 */
const cardSize = { width: 232, gap: 12 }
/**
 * Height of each kind of row, used both for the virtual window and for the drawn div. A row of
 * cards is the card's 200 (h-50) plus 12 of space below it. Objects have no row of their own here,
 * hence 0.
 */
const rowHeights = { group: 40, cards: 212, add: 44, object: 0 } as const

export const GalleryLayout = ({
  groups,
  collapsed,
  canCreate,
  onCollapse,
  onCreate,
  ...card
}: GalleryLayoutProps) => {
  // Held in state, not in a ref, so that the effect runs again once the element exists or is
  // replaced.
  const [frame, setFrame] = useState<HTMLElement | null>(null)
  // A guess for the first render, before anything is measured. The observer reports soon after it
  // starts, even if the size doesn't change, and replaces it.
  const [width, setWidth] = useState(900)
  // One key for the whole gallery, so at most one group has its field open.
  const [adding, setAdding] = useState<string | null>(null)
  useLayoutEffect(() => {
    if (!frame) return
    const observer = new ResizeObserver(() => setWidth(frame.clientWidth))
    observer.observe(frame)
    // Runs when the element changes or the gallery goes away; otherwise the observer would keep
    // reporting for an old element.
    return () => observer.disconnect()
  }, [frame])
  // Used twice: to cut the objects into rows and to set the number of grid columns. Both must use
  // the same number, or a row would wrap and outgrow its fixed height.
  const perRow = galleryColumnCount(width, cardSize.width, cardSize.gap)
  // Depends on perRow and not on the width itself, so resizing rebuilds the rows only when another
  // number of cards fits.
  const rows = useMemo(
    () => galleryRows(groups, collapsed, perRow, canCreate),
    [groups, collapsed, perRow, canCreate],
  )
  // Works on rows of cards, not on single cards, so a row is drawn or left out as a whole.
  const { ref, items, before, after } = useVirtualWindow({
    count: rows.length,
    sizeOf: index => rowHeights[rows[index]!.kind],
    keyOf: index => rows[index]!.key,
  })
  return (
    <div ref={setFrame} data-gallery="">
      <div ref={ref}>
        <div aria-hidden style={{ height: before }} />
        {items.map(({ index }) => {
          const row = rows[index]
          // Skips an index that has no row, and the kind that only the table and the list draw.
          if (!row || row.kind === "object") return null
          // The height is set outright to what sizeOf reported, so the spacers stay right whatever
          // the content measures.
          return (
            <div key={row.key} style={{ height: rowHeights[row.kind] }}>
              {row.kind === "group" && (
                <GroupHeader
                  group={row.group}
                  isCollapsed={collapsed.includes(row.group.key)}
                  onCollapse={onCollapse}
                />
              )}
              {row.kind === "cards" && (
                <div
                  className="grid gap-3"
                  style={{ gridTemplateColumns: `repeat(${perRow}, minmax(0, 1fr))` }}
                >
                  {row.objects.map(object => (
                    <GalleryCard key={object.id} object={object} {...card} />
                  ))}
                </div>
              )}
              {row.kind === "add" && (
                <NewItemField
                  group={row.group}
                  active={adding === row.group.key}
                  onStart={() => setAdding(row.group.key)}
                  onDone={() => setAdding(null)}
                  onCreate={onCreate}
                />
              )}
            </div>
          )
        })}
        <div aria-hidden style={{ height: after }} />
      </div>
    </div>
  )
}
