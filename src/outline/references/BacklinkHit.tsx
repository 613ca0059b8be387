/** A block that refers to a note or block, shown with its context. It can be edited there. */

import { Fragment, useEffect, useRef } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { isUncachedWhileOffline, offlineStore, watchOffline } from "#data/bodies/offlineBodies.ts"
import { InlineContentView } from "#editor/view/InlineContentView.tsx"
import { type Block, type ObjectPart, treeKey } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { SkeletonLines } from "#shared/controls/Placeholders.tsx"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { type BlockHit, ClampedHit } from "#shared/objectDisplay/ClampedHit.tsx"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { PathTitle } from "#shared/objectDisplay/TitlePaths.tsx"
import { NestedPane } from "../state/nestedPanePort.ts"
import { partLabel } from "../state/partDrawers.ts"

interface BacklinkSourceProps {
  readonly source: string
  readonly classId: string
  readonly title: string
  readonly count: number
  /** The text that says how many references there are. */
  readonly places: string
}

/** The header with the note to which the following hits belong. */
export const BacklinkSource = ({ source, classId, title, count, places }: BacklinkSourceProps) => {
  const object = useOutlineStore(({ objects }) => objects.get(source))
  return (
    <header className="flex min-w-0 items-baseline gap-2">
      <span className={`flex flex-none self-start py-0.5 ${classIconColor(classId)}`}>
        {object ? <ObjectIcon object={object} /> : <ClassIcon classId={classId} />}
      </span>
      <ObjectLink
        objectId={source}
        lang={title ? textLanguageHint(title) : undefined}
        className="touch-tall min-w-0 wrap-anywhere touch:flex-1 font-medium underline-offset-4 hover:underline"
      >
        {title ? <PathTitle title={title} /> : source}
      </ObjectLink>
      {count > 1 && (
        <span data-source-count={count} className="ms-auto flex-none text-xs text-muted-foreground">
          {places}
        </span>
      )}
    </header>
  )
}

interface HitPathProps {
  readonly id: string
  readonly objectId: string
  /** The blocks above the hit, outermost first. */
  readonly path: readonly Block[]
  readonly part: ObjectPart
}

/**
 * The path to the hit in its note. If the hit is a tab, its name belongs to the path, as the
 * outline only shows its content.
 */
export const HitPath = ({ id, objectId, path, part }: HitPathProps) => {
  const hit = useOutlineStore(({ trees }) => trees.get(treeKey(objectId, part))?.blocks.get(id))
  const named = (hit?.kind === "tab" ? [...path, hit] : path).filter(
    ({ content }) => content.length > 0,
  )
  if (!named.length && part === "notes") return null
  return (
    <p className="flex gap-2 text-xs/5 text-muted-foreground">
      <span className="min-w-0 truncate">
        {named.map(block => (
          <Fragment key={block.id}>
            {block !== named[0] && " › "}
            <span data-hit-name={block.id === id ? "" : undefined}>
              <InlineContentView content={block.content} />
            </span>
          </Fragment>
        ))}
      </span>
      {part !== "notes" && (
        <span data-source-part={part} className="ms-auto flex-none">
          {partLabel(part)}
        </span>
      )}
    </p>
  )
}

interface BacklinkHitProps {
  readonly hit: BlockHit
  readonly pane: string
  readonly first: boolean
  readonly labels: { readonly expand: string; readonly collapse: string }
}

export const hitSeparator = (first: boolean): string =>
  first ? "mt-1" : "mt-1.5 border-t border-dashed border-border pt-1.5"

export const BacklinkHit = ({ hit, pane, first, labels }: BacklinkHitProps) => {
  const { block, objectId, part } = hit
  const isRead = useOutlineStore(({ trees }) => trees.has(treeKey(objectId, part)))
  return (
    <div data-backlink={block.id} className={hitSeparator(first)}>
      <HitPath id={block.id} {...hit} />
      <ClampedHit pane={pane} labels={labels}>
        {/* Keeps the line's place until its note is read, or the page would jump. */}
        {!isRead && (
          <div className="found-line">
            <div className="row">
              <div className="row-text">
                <InlineContentView content={block.content} />
              </div>
            </div>
          </div>
        )}
        <NestedPane nested pane={pane} objectId={objectId} part={part} scope={block.id} />
      </ClampedHit>
    </div>
  )
}

interface AbsentHitsProps {
  readonly source: string
  readonly fetchSources: (ids: readonly string[]) => void
}

/**
 * Stands for hits in a note whose text isn't on this device. The text is fetched when this comes
 * into view.
 */
export const AbsentHits = ({ source, fetchSources }: AbsentHitsProps) => {
  const line = useRef<HTMLDivElement>(null)
  useEffect(watchOffline, [])
  const isOutOfReach = useStateStore(offlineStore, state => isUncachedWhileOffline(state, source))
  useEffect(() => {
    const observer = new IntersectionObserver(
      entries => entries.some(({ isIntersecting }) => isIntersecting) && fetchSources([source]),
      { rootMargin: "600px 0px" },
    )
    if (line.current) observer.observe(line.current)
    return () => observer.disconnect()
  }, [source, fetchSources])
  return (
    <div ref={line} data-absent-hits="" className="mt-1 text-muted-foreground">
      {isOutOfReach ? (
        translate("offlineLimits.uncachedMark")
      ) : (
        <SkeletonLines label={translate("common.loading")} lines={1} className="py-1.75" />
      )}
    </div>
  )
}
