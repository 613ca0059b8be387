/*
 * Gathers what a change of display needs and sends it as one `linkDisplay` action; one display is
 * handed over whole to another function instead.
 */
import { fetchLinkMetadata, linkToZevrinEmbed, targetAfterWait } from "#data/assets/linkServices.ts"
import { objectTitleOrMissing } from "#editor/content/linkLooks.ts"
import type { Block } from "#model/blocks/block.ts"
import { contentRefs } from "#model/content/contentText.ts"
import type { LinkDisplay } from "#model/links/linkBlocks.ts"
import { dispatch } from "#model/store/outlineStore.ts"

/** Shows the link of a block in another way: as text, a card, a player … */
export const changeLinkDisplay = async (
  block: Block,
  src: string,
  blockId: string,
  as: LinkDisplay,
  pane: string,
): Promise<void> => {
  if (as === "zevrin") {
    await linkToZevrinEmbed(blockId, src, pane)
    return
  }
  // Maps the id of each object referred to in the content to its title, and is empty without
  // references.
  const titles = Object.fromEntries(
    contentRefs(block.content).objects.map(id => [id, objectTitleOrMissing(id)]),
  )
  // One of the two is enough to skip the fetch, and an empty text counts as missing. Plain links
  // never fetch.
  const isKnown = Boolean(block.props?.title || block.props?.thumbnail)
  const meta = as === "link" || isKnown ? null : await fetchLinkMetadata(src)
  // `targetAfterWait` is called here, after the possible fetch, and not before it.
  dispatch(
    { type: "linkDisplay", id: blockId, as, titles, meta: meta && { ...meta } },
    undefined,
    targetAfterWait(blockId, pane),
  )
}
