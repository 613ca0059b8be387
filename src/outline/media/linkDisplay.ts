import { fetchLinkMetadata, linkToZevrinEmbed } from "#data/assets/linkServices.ts"
import { objectTitleOrMissing } from "#editor/content/referenceText.ts"
import { type Block, normalizePart } from "#model/blocks/block.ts"
import { contentRefs } from "#model/content/contentText.ts"
import type { LinkDisplay } from "#model/links/linkBlocks.ts"
import { dispatch, outlineStore } from "#model/store/outlineStore.ts"

/** Shows the link of a block in another way: as text, a card, a player … */
export const changeLinkDisplay = async (
  block: Block,
  src: string,
  blockId: string,
  as: LinkDisplay,
  pane: string,
): Promise<void> => {
  // The pane may show another note by the time that the page's title is known.
  const shown = outlineStore.getState().panes.get(pane)
  const target = shown ? { objectId: shown.objectId, part: normalizePart(shown.part) } : pane
  if (as === "zevrin") {
    await linkToZevrinEmbed(blockId, src, pane)
    return
  }
  const titles = Object.fromEntries(
    contentRefs(block.content).objects.map(id => [id, objectTitleOrMissing(id)]),
  )
  const isKnown = Boolean(block.props?.title || block.props?.thumbnail)
  const meta = as === "link" || isKnown ? null : await fetchLinkMetadata(src)
  dispatch(
    { type: "linkDisplay", id: blockId, as, titles, meta: meta && { ...meta } },
    undefined,
    target,
  )
}
