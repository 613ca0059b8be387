/** How links and references read as text. */
import { hasCaption } from "#model/blocks/blockKinds.ts"
import { contentSearchText } from "#model/content/contentText.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { knownBlock, type OutlineState } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { textOf } from "#shared/lib/textOf.ts"

/**
 * The message appears only for an unknown object. An empty title is returned as it is, since `??`
 * lets an empty string through, and `isLive` isn't asked here, so an object in the trash still
 * gives its title.
 */
export const objectTitleOrMissing = (id: string): string =>
  outlineStore.getState().objects.get(id)?.title ?? translate("mediaBlock.objectNotFound")

/** What a link says of its object beside the title: whether it is gone, and where to. */
export const missingReason = (object: ObjectRecord | undefined): string | undefined => {
  if (!object) return translate("mediaBlock.objectNotFound")
  return isLive(object) ? undefined : translate("refs.inTrash")
}

const captionedKinds: Readonly<Record<string, MessageKey>> = {
  diagram: "diagram.name",
  file: "mediaBlock.file",
  audio: "mediaBlock.audio",
  video: "mediaBlock.video",
  bookmark: "mediaBlock.bookmark",
  tweet: "mediaBlock.tweet",
  webembed: "mediaBlock.webembed",
}

export const blockRefText = (id: string): string => {
  const state = outlineStore.getState()
  const block = knownBlock(state, id)
  if (!block) return "…"
  const text = contentSearchText(block.content, object => state.objects.get(object)?.title)
  // `||` makes an empty text move on to the name in the props, and an empty name then moves on to
  // the texts for the kind below.
  const name = text || textOf(block.props?.name)
  if (name) return name
  if (!hasCaption(block.kind)) return translate("zoomBar.emptyBlock")
  // A kind with a caption that the table above doesn't list is named as an image.
  return translate(captionedKinds[block.kind!] ?? "schema.image")
}

const longestSource = 16

/** Where a referenced block comes from, when that is another object than the one on screen. */
export const refSourceTitle = (
  sourceId: string | null | undefined,
  currentId: string | null | undefined,
  objects: OutlineState["objects"],
): string | null => {
  if (!sourceId || !currentId || sourceId === currentId) return null
  const source = objects.get(sourceId)
  // Spreading splits the title into code points, so the cut below can't halve an emoji that is
  // stored as a surrogate pair. A source that is unknown or in the trash gives an empty list and
  // so ends as null.
  const title = source && isLive(source) ? [...source.title.trim()] : []
  if (!title.length) return null
  // A title of 16 characters stays whole; one of 17 becomes its first 16 and an ellipsis.
  return title.length > longestSource
    ? `${title.slice(0, longestSource).join("")}…`
    : title.join("")
}
