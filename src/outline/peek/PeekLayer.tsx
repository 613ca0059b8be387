/** Previews of linked notes and blocks, which can be scrolled and edited. */
import { PanelRight, Pencil } from "lucide-react"
import { useEffect, useState } from "react"
import { createPortal } from "react-dom"
import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { useRoute } from "#core/navigation/routes/router.ts"
import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { loadBody, useIsBodyLoading } from "#data/bodies/bodyLoading.ts"
import { findLivingNote } from "#data/store/refBlocks.ts"
import { wikiLinkSpotFromElement } from "#editor/links/linkSpots.ts"
import { openWikiEditCard } from "#editor/links/WikiEditCard.tsx"
import { treeKey } from "#model/blocks/block.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { knownBlock, livingNote, partOfBlock } from "#model/store/outlineState.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { SkeletonLines } from "#shared/controls/Placeholders.tsx"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { PathTitle } from "#shared/objectDisplay/TitlePaths.tsx"
import { OfflineUncachedNotice } from "../pane/OfflineMarks.tsx"
import { OutlinePane } from "../pane/OutlinePane.tsx"
import { usePeekHover } from "./peekHover.ts"
import {
  closeAllPeeks,
  closePeeksFrom,
  type PeekEntry,
  peekPaneKey,
  peekSize,
  peekStore,
} from "./peekState.ts"

const Note = ({ text }: { readonly text: string }) => (
  <p className="px-4 py-1 text-muted-foreground">{text}</p>
)

interface PeekBodyProps {
  readonly pane: string
  readonly objectId: string
  /** The block to show; null for the whole note. */
  readonly block: string | null
}

/**
 * Goes from placeholder lines to the outline once a part is found. The deletion text needs three
 * things at once: no part, a finished load and no load still under way. If one of them is dropped,
 * a block that is merely late would be reported as deleted.
 */
const PeekBody = ({ pane, objectId, block }: PeekBodyProps) => {
  // Set only when the load succeeds, so a failed load can never lead to the deletion text.
  const [isLoaded, setLoaded] = useState(false)
  /**
   * Whether the note is still loading. Until then a missing block doesn't mean that it was deleted.
   */
  const isAwaited = useIsBodyLoading(objectId)
  // The flag drops the result of a load that settles after the card has closed or turned to
  // another note, as the promise itself can't be cancelled.
  useEffect(() => {
    let isWanted = true
    loadBody(objectId, "embedded").then(
      () => isWanted && setLoaded(true),
      // A notice in the preview says why there is no text.
      () => {},
    )
    return () => {
      isWanted = false
    }
  }, [objectId])
  // A whole note shows its "notes" part without a lookup. A block may lie in another part, which
  // is found through the trees in the store, so the result can stay empty until the right tree is
  // there.
  const part = useOutlineStore(({ trees }) =>
    block ? partOfBlock(trees, objectId, block) : "notes",
  )
  // A tree that isn't in the store gives false, not true, so a note that hasn't been read isn't
  // called empty. A single block is never checked.
  const isEmpty = useOutlineStore(({ trees }) => {
    const tree = block ? undefined : trees.get(treeKey(objectId, "notes"))
    return tree !== undefined && !childrenOf(tree, null).length
  })
  return (
    <>
      <OfflineUncachedNotice objectId={objectId} className="px-4" />
      {!isLoaded && <SkeletonLines label={translate("cloud.loadingBody")} className="px-4 py-1" />}
      {part && <OutlinePane nested pane={pane} objectId={objectId} scope={block} part={part} />}
      {isEmpty && <Note text={translate("embed.emptyBody")} />}
      {!part && isLoaded && !isAwaited && <Note text={translate("refs.referencedBlockDeleted")} />}
    </>
  )
}

interface PeekCardProps {
  readonly peek: PeekEntry
  readonly depth: number
}

const PeekCard = ({ peek, depth }: PeekCardProps) => {
  const { kind, id, style, source } = peek
  const block = kind === "block" ? id : null
  const [awaitedNote, setAwaitedNote] = useState<string>()
  // For a block, the note in the store wins, and the one found by the lookup below only fills the
  // gap. While both are undefined, the card has neither header nor body.
  const objectId = useOutlineStore(state =>
    block ? (livingNote(state, { blockId: block }) ?? awaitedNote) : id,
  )
  const object = useOutlineStore(({ objects }) => (objectId ? objects.get(objectId) : undefined))
  // Three outcomes matter here: undefined means that the store can't tell yet and starts the
  // lookup, null shows the deletion text, and anything else shows the body. For a whole note this
  // stays undefined, which must not count as unknown.
  const known = useOutlineStore(state => (block ? knownBlock(state, block) : undefined))
  const isUnknown = block !== null && known === undefined
  useEffect(() => {
    if (!isUnknown) return
    findLivingNote({ blockId: id }).then(setAwaitedNote, () => {})
  }, [isUnknown, id])
  // Worked out once, when the card mounts. The link may leave the page later, so the button checks
  // again that it is still connected.
  const [isLinkEditable] = useState(() => !block && wikiLinkSpotFromElement(source) !== null)
  // `data-peek` carries the depth that the hover code reads back to tell which card the pointer is
  // in. The z-index grows with it, so the card at depth 2 gets 42 and lies above its parent at 41.
  return (
    <section
      data-peek={depth}
      aria-label={object?.title}
      className="floating float-in fixed flex max-w-[calc(100vw-16px)] flex-col overflow-hidden"
      style={{ ...style, ...peekSize, zIndex: 40 + depth }}
    >
      {object && objectId && (
        <header className="flex min-w-0 items-center gap-0.5 py-1.5 pe-1.5 ps-4">
          <ObjectLink
            objectId={objectId}
            blockId={block}
            draggable={false}
            className="me-auto flex min-w-0 items-center gap-2 font-medium underline-offset-4 hover:underline"
          >
            <ObjectIcon object={object} className={classIconColor(object.objectClassId)} />
            <span className="truncate">
              <PathTitle title={object.title} />
            </span>
          </ObjectLink>
          {isLinkEditable && (
            <IconButton
              size="sm"
              label={translate("wikiEdit.edit")}
              onClick={() => {
                // The previews close only if the edit card did open; otherwise they stay as they
                // are.
                if (source.isConnected && openWikiEditCard(source, "edit")) closeAllPeeks()
              }}
            >
              <Pencil aria-hidden />
            </IconButton>
          )}
          <IconButton
            size="sm"
            label={translate("notesDb.openRight")}
            onClick={() => openInPanel(objectId, block)}
          >
            <PanelRight aria-hidden />
          </IconButton>
        </header>
      )}
      <div className="min-h-0 flex-1 overflow-y-auto overscroll-contain pe-4 pb-3">
        {known === null && <Note text={translate("refs.referencedBlockDeleted")} />}
        {known !== null && objectId && (
          <PeekBody pane={peekPaneKey(depth, id)} objectId={objectId} block={block} />
        )}
      </div>
    </section>
  )
}

/** There is one layer for the whole page. */
export const PeekLayer = () => {
  useLanguage()
  usePeekHover()
  const path = useRoute(({ location }) => location.pathname)
  // Runs on mount and whenever the path changes. A preview in which the user is writing survives
  // this, together with those before it.
  useEffect(() => closePeeksFrom(0), [path])
  const stack = useStateStore(peekStore, peeks => peeks.stack)
  // The key joins depth, kind and id, so another target at the same depth mounts a new card, and
  // no load state or found note carries over from the old one.
  return stack.map((peek, depth) =>
    createPortal(
      <PeekCard peek={peek} depth={depth} />,
      document.body,
      `${depth} ${peek.kind} ${peek.id}`,
    ),
  )
}
