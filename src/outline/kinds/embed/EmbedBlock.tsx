import { canExpandEmbed, embedDisplayOf, embeddedObjectId } from "#model/kinds/embedDisplay.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { embedRendererFor } from "../../state/blockRegistries.ts"
import { useOutlineContext } from "../../state/outlineContext.ts"
import type { RowContext } from "../rowKind.ts"
import { ObjectEmbedCard } from "./ObjectEmbedCard.tsx"
import { ObjectEmbedExpanded } from "./ObjectEmbedExpanded.tsx"

/** Another note inside this one: drawn by its class, whole, or as a card. */
export const EmbedBlock = ({ id: blockId, block, pane }: RowContext) => {
  const host = useOutlineContext()
  const id = embeddedObjectId(block.content)
  const object = useOutlineStore(({ objects }) => (id ? objects.get(id) : undefined))
  const live = object && isLive(object) ? object : null
  const Renderer = live && embedRendererFor(live.objectClassId)
  if (Renderer) {
    const { viewId, rows } = block.props ?? {}
    return <Renderer key={live.id} object={live} blockId={blockId} viewId={viewId} rows={rows} />
  }
  const display = embedDisplayOf(block.props)
  const isExpandable = live !== null && canExpandEmbed(pane, host.objectId, id)
  if (isExpandable && display === "expanded")
    return <ObjectEmbedExpanded object={live} blockId={blockId} />
  return (
    <ObjectEmbedCard
      id={id}
      object={object}
      blockId={blockId}
      display={display}
      isExpandable={isExpandable}
    />
  )
}
