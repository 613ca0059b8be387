/** The texts and looks of links and references, in the editor and outside of it. */
import { webLink } from "#core/navigation/links/linkForms.ts"
import { kindCaps } from "#model/blocks/blockKinds.ts"
import { contentSearchText } from "#model/content/contentText.ts"
import { translate } from "#model/i18n/translate.ts"
import { isFileLink, isOpenableHref, linkWindowTarget } from "#model/links/fileLinks.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import {
  findBlock,
  knownBlock,
  linkedObject,
  type OutlineState,
} from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { domAttributes } from "#shared/lib/domAttributes.ts"
import { textOf } from "#shared/lib/textOf.ts"

export const objectTitleOrMissing = (id: string): string =>
  linkedObject(outlineStore.getState(), id)?.title ?? translate("mediaBlock.objectNotFound")

/** Says that a linked object is missing or in the trash. Undefined if it is neither. */
export const missingReason = (object: ObjectRecord | undefined): string | undefined => {
  if (!object) return translate("mediaBlock.objectNotFound")
  return isLive(object) ? undefined : translate("refs.inTrash")
}

export const blockRefText = (id: string): string => {
  const state = outlineStore.getState()
  const block = knownBlock(state, id)
  if (!block) return "…"
  const text = contentSearchText(block.content, object => state.objects.get(object)?.title)
  const name = text || textOf(block.props?.name)
  return name || translate(kindCaps(block.kind).emptyText)
}

/** The address of a referenced block for other programs, which don't know it by its id. */
export const blockRefAddress = (id: string): string | null => {
  const { trees, refBlocks } = outlineStore.getState()
  const found = findBlock(trees, id) ?? refBlocks.get(id)
  return found ? webLink(found.objectId, id) : null
}

/** A reference in a copied text: a link, so that it isn't lost on the way through another program. */
export const copiedBlockRef = (id: string): string => {
  const address = blockRefAddress(id)
  return address ? `[${blockRefText(id).replace(/[[\]\\]/g, "\\$&")}](${address})` : `((${id}))`
}

const longestSource = 16

/** The title of a referenced block's note, unless that is the open note. */
export const refSourceTitle = (
  sourceId: string | null | undefined,
  currentId: string | null | undefined,
  objects: OutlineState["objects"],
): string | null => {
  if (!sourceId || !currentId || sourceId === currentId) return null
  const source = objects.get(sourceId)
  const title = source && isLive(source) ? [...source.title.trim()] : []
  if (!title.length) return null
  return title.length > longestSource
    ? `${title.slice(0, longestSource).join("")}…`
    : title.join("")
}

// The elements

export const linkClass =
  "text-primary underline decoration-1 decoration-current/35 underline-offset-4 hover:decoration-current"

export const blockRefClass =
  "block-ref cursor-pointer border-b border-dashed border-muted-foreground/60 hover:bg-accent"

/** The attributes of an `a` element for an outside address. Null if the address isn't safe to open. */
export const linkElementAttributes = (href: unknown): Record<string, string> | null =>
  isOpenableHref(href)
    ? {
        href,
        target: linkWindowTarget(href),
        rel: "noopener noreferrer",
        [domAttributes.externalLink]: "",
        ...(isFileLink(href) && { "data-file-link": "" }),
        draggable: "false",
      }
    : null
