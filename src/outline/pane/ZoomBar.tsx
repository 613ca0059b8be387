/*
 * Finds the tree that holds the zoomed block, walks up its parents and shows them as buttons after
 * the title of the object. Each button passes its target to zoomWhileWriting; the path is worked
 * out anew in each render and not stored.
 */
import { ChevronRight } from "lucide-react"
import { Fragment } from "react"
import { treeKey } from "#model/blocks/block.ts"
import { kindCaps } from "#model/blocks/blockKinds.ts"
import { contentSearchText } from "#model/content/contentText.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { partOfBlock } from "#model/store/outlineState.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { zoomWhileWriting } from "../commands/leaveZoom.ts"

/** The path to the block that the pane is zoomed into. Each part of it leads back there. */
export const ZoomBar = ({
  pane,
  objectId,
  zoomId,
}: {
  pane: string
  objectId: string
  zoomId: string
}) => {
  useLanguage()
  const objects = useOutlineStore(state => state.objects)
  const object = objects.get(objectId)
  // The block may be in any part of the object, so its part is looked up first. If none is found,
  // the notes are used.
  const tree = useOutlineStore(state =>
    state.trees.get(treeKey(objectId, partOfBlock(state.trees, objectId, zoomId) ?? "notes")),
  )
  const titleOf = (target: string) => objects.get(target)?.title
  const ancestors: { id: string; text: string }[] = []
  // Starts at the parent, so the zoomed block itself isn't listed. Putting each block in front
  // turns the upward walk around: for C in B in A it adds B, then A, and gives A, B. It ends at a
  // block without a parent or one that the tree lacks.
  for (let id = tree?.blocks.get(zoomId)?.parentId; id; ) {
    const block = tree?.blocks.get(id)
    if (!block) break
    const text = contentSearchText(block.content, titleOf)
    // A block without text shows the placeholder of its kind, as its button would otherwise have
    // nothing to click on.
    ancestors.unshift({ id, text: text || translate(kindCaps(block.kind).emptyText) })
    id = block.parentId
  }
  // Null stands for the whole object and is what the first button passes.
  const zoomTo = (id: string | null) => ({
    onClick: () => zoomWhileWriting(pane, id),
  })
  return (
    <nav
      aria-label={translate("zoomBar.zoomedLocation")}
      data-zoom-bar=""
      className="-ml-2 mb-2 flex flex-wrap items-center text-muted-foreground text-compact"
    >
      <button type="button" className={step} {...zoomTo(null)}>
        {object && <ObjectIcon object={object} />}
        <span className="truncate">{object?.title}</span>
      </button>
      {ancestors.map(({ id, text }) => (
        <Fragment key={id}>
          <ChevronRight aria-hidden className="size-3.5 shrink-0 opacity-60" />
          <button type="button" className={step} {...zoomTo(id)}>
            <span className="truncate">{text}</span>
          </button>
        </Fragment>
      ))}
    </nav>
  )
}

const step =
  "flex h-7 max-w-56 items-center gap-1.5 rounded-md px-2 hover:bg-accent hover:text-foreground touch:h-11"
