/** Changes links in blocks, in the editor or in blocks that are only shown. */
import { linkRuns, replaceLinkRun } from "#exchange/markdown/linkRuns.ts"
import { withMarks } from "#exchange/markdown/markRuns.ts"
import { findLinks } from "#exchange/markdown/textScanners.ts"
import { contentLength, linkText } from "#model/content/contentText.ts"
import type { InlineContent, InlineNode } from "#model/content/inlineContent.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { isOpenableHref, normalizeEditedLink } from "#model/links/fileLinks.ts"
import { dispatch, historyGroup, outlineStore } from "#model/store/outlineStore.ts"
import { editorDocToContent } from "../content/schema.ts"
import { contentFragment, textStart } from "../surface/editorText.ts"
import { activeEditor, locateBlock } from "../surface/sharedEditor.ts"
import type { LinkSpot } from "./linkSpots.ts"

interface NodeRange {
  readonly start: number
  readonly end: number
}

interface ContentEdit {
  readonly rangeOf: (content: InlineContent) => NodeRange | undefined
  readonly transform: (content: InlineContent) => InlineContent | null
  /** Set if the link is in the block's own content, and never in a cell that is being edited. */
  readonly skipCell?: boolean
}

/** Replaces only the link, so that the caret stays where it is. */
const editInEditor = ({ rangeOf, transform }: ContentEdit): boolean => {
  const { view } = activeEditor!
  const content = editorDocToContent(view.state.doc.toJSON())
  const range = rangeOf(content)
  const changed = range && transform(content)
  if (!range || !changed) return false
  const { start, end } = range
  const from = textStart + contentLength(content.slice(0, start))
  const to = from + contentLength(content.slice(start, end))
  const nodes = changed.slice(start, end + changed.length - content.length)
  view.dispatch(view.state.tr.replaceWith(from, to, contentFragment(view.state, nodes)))
  return true
}

/** Changes the content of a block. False if the link isn't there any more. */
const editBlockContent = (spot: LinkSpot, edit: ContentEdit): boolean => {
  const { blockId: id, objectId, part } = spot
  const { editing } = outlineStore.getState()
  const isEdited = activeEditor?.id === id && editing?.id === id
  if (isEdited && !(edit.skipCell && editing.cell)) return editInEditor(edit)
  const block = locateBlock(id)?.block
  const content = block && edit.rangeOf(block.content) && edit.transform(block.content)
  if (!content) return false
  return dispatch({ type: "setContent", id, content }, undefined, { objectId, part }).changed
}

/** Gives a link another text and address, as one step to undo. Without an address only the text stays. */
export const editLinkRun = (spot: LinkSpot, text: string, href: string | null): boolean => {
  let isDone = false
  historyGroup(() => {
    isDone = editBlockContent(spot, {
      rangeOf: content => {
        const run = linkRuns(content)[spot.index]
        return run?.href === spot.target ? run : undefined
      },
      transform: content => replaceLinkRun(content, spot.index, text, href),
    })
  })
  return isDone
}

const wikiLinkIndex = (content: InlineContent, { index: ordinal, target }: LinkSpot): number => {
  const places = content.flatMap(({ type }, index) => (type === "wikiLink" ? [index] : []))
  const at = places[ordinal] ?? -1
  const link = content[at]
  return link?.type === "wikiLink" && link.attrs.id === target ? at : -1
}

const titleOf = (id: string): string | undefined => outlineStore.getState().objects.get(id)?.title

const editedWikiLink = (node: InlineNode, change: WikiLinkChange): InlineNode[] => {
  if (node.type !== "wikiLink") return [node]
  if (change !== "unlink") {
    const { label: _, ...attrs } = node.attrs
    const label = change.label.trim() ? change.label : null
    return [{ ...node, attrs: label ? { ...attrs, label } : attrs }]
  }
  const text = linkText(node.attrs, id => titleOf(id) ?? "")
  return text ? [withMarks({ type: "text", text }, node.marks ?? [])] : []
}

/** "unlink" keeps the text of the link. */
type WikiLinkChange = "unlink" | { readonly label: string }

/** Changes or removes a link to a note, as one step to undo. */
export const editWikiLink = (spot: LinkSpot, change: WikiLinkChange): boolean => {
  let isDone = false
  historyGroup(() => {
    isDone = editBlockContent(spot, {
      skipCell: true,
      rangeOf: content => {
        const start = wikiLinkIndex(content, spot)
        return start < 0 ? undefined : { start, end: start + 1 }
      },
      transform: content => {
        const at = wikiLinkIndex(content, spot)
        const link = content[at]
        return link ? content.toSpliced(at, 1, ...editedWikiLink(link, change)) : null
      },
    })
  })
  return isDone
}

interface TypedAddress {
  /** Empty if nothing was typed. */
  readonly href: string
  /** The reason why the address can't be used. */
  readonly error: MessageKey | null
}

/** Reads an address that was typed into a link's form. `previous` is the address that stood there before. */
export const readTypedAddress = (text: string, previous?: string | null): TypedAddress => {
  const { href, error } = normalizeEditedLink(text, previous)
  const isUsable: boolean = href === previous || isOpenableHref(href)
  if (!href || error || isUsable) return { href, error }
  const [link] = findLinks(href, true)
  return link?.start === 0 && link.end === href.length
    ? { href: link.href, error }
    : { href, error: "formatToolbar.badAddress" }
}
