/** Stands in for the note page until the outline draws it: the title and the texts of the blocks. */
import { useEffect, useRef } from "react"
import { ObjectLink } from "#core/navigation/linkClicks.tsx"
import { recordVisit } from "#core/navigation/recentVisits.ts"
import { treeKey } from "#model/blocks/block.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { linkText } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"

/**
 * Reads the store without subscribing, so a new title shows in a link only once the text around it
 * renders again.
 */
const titleOf = (id: string) => outlineStore.getState().objects.get(id)?.title

const Text = ({ content }: { content: InlineContent }) =>
  content.map((node, index) => {
    if (node.type === "text") return <span key={index}>{node.text}</span>
    if (node.type === "hardBreak") return <br key={index} />
    // A reference to a block leaves no trace in the text. What remains after this line is drawn as
    // a link to an object.
    if (node.type === "blockRef") return null
    return (
      <ObjectLink key={index} objectId={node.attrs.id} className="underline underline-offset-4">
        {linkText(node.attrs, titleOf)}
      </ObjectLink>
    )
  })

/**
 * Draws one level of the tree and calls itself for the children of each block. A block without
 * children ends the recursion, and a tree that isn't in the store yet draws nothing.
 */
const Blocks = ({ treeId, parentId }: { treeId: string; parentId: string | null }) => {
  const tree = useOutlineStore(({ trees }) => trees.get(treeId))
  const ids = tree ? childrenOf(tree, parentId) : []
  if (!tree || !ids.length) return null
  return (
    <ul className="list-disc pl-5 marker:text-muted-foreground">
      {ids.map(id => (
        <li key={id} data-block-id={id} className="py-0.5">
          <Text content={tree.blocks.get(id)!.content} />
          <Blocks treeId={treeId} parentId={id} />
        </li>
      ))}
    </ul>
  )
}

interface ObjectPageProps {
  readonly pane: string
  readonly objectId: string
  readonly zoom: string | null
}

export const ObjectPage = ({ pane, objectId, zoom }: ObjectPageProps) => {
  // With a zoom, that block becomes the parent to start from, so the page shows what is below it
  // but not the block itself. Null starts at the top level.
  const title = useOutlineStore(({ objects }) => objects.get(objectId)?.title)
  // A pane that the store doesn't know shows the notes part.
  const part = useOutlineStore(({ panes }) => panes.get(pane)?.part ?? "notes")
  return (
    <div data-outline="" data-pane={pane}>
      <h1 className="page-title mb-4">{title}</h1>
      <div className="text-outline">
        <Blocks treeId={treeKey(objectId, part)} parentId={zoom} />
      </div>
    </div>
  )
}

export const revealBlockInPane = (blockId: string, _pane: string): void => {
  // Takes the first match in the document, and does nothing if the block isn't drawn.
  document.querySelector(`[data-block-id="${CSS.escape(blockId)}"]`)?.scrollIntoView()
}

export const usePaneFocusTracking = (
  objectId: string | null,
  ready: boolean,
  _pane: string,
  _inPanel = false,
) => {
  const ref = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // A visit counts once the page is ready, and again when the object changes.
    if (ready && objectId) recordVisit(objectId)
  }, [ready, objectId])
  return { ref }
}
