/** Finds where a link stands in its block's content: a link that was pressed, or the link at the caret. */
import type { Node } from "prosemirror-model"
import type { EditorState } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { type LinkRun, linkRuns } from "#exchange/markdown/linkRuns.ts"
import type { ObjectPart } from "#model/blocks/block.ts"
import { linkLabel } from "#model/content/contentText.ts"
import type { InlineContent, WikiLinkNode } from "#model/content/inlineContent.ts"
import { isOpenableHref } from "#model/links/fileLinks.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { isTag } from "#model/titles/objectNames.ts"
import { attributeSelector, blockIdOf, readAttribute } from "#shared/lib/domAttributes.ts"
import { editorDocToContent } from "../content/schema.ts"
import { holdsCode } from "../surface/editorText.ts"
import { activeEditor, liveBlockContent, locateBlock } from "../surface/sharedEditor.ts"

export interface LinkSpot {
  readonly blockId: string
  readonly objectId: string
  readonly part: ObjectPart
  /** The number of the link in its block, counted among links to addresses or among links to notes. */
  readonly index: number
  /** The address or the id of the note. It shows whether another device has changed the links meanwhile. */
  readonly target: string
}

/** The place of a link or of the caret in the window. */
export interface CardAnchor {
  readonly x: number
  readonly top: number
  /** The bottom of the box. */
  readonly y: number
}

export const cardAnchorOf = ({
  left,
  top,
  bottom,
}: Pick<DOMRect, "left" | "top" | "bottom">): CardAnchor => ({ x: left, top, y: bottom })

const spotIn = (blockId: string, index: number, target: string): LinkSpot | null => {
  const found = locateBlock(blockId)
  if (!found || index < 0) return null
  return { blockId, objectId: found.objectId, part: found.part, index, target }
}

/** The editor, if it shows the element. */
const editorAround = (element: Element, blockId: string): EditorView | null => {
  const view = activeEditor?.id === blockId ? activeEditor.view : null
  return outlineStore.getState().editing?.id === blockId && view?.dom.contains(element)
    ? view
    : null
}

const textAround = (element: Element): Element | null =>
  element.closest(attributeSelector("blockText"))

const isInReference = (element: Element): boolean =>
  element.closest(attributeSelector("blockRef")) !== null

const nodeIndexAt = ({ state }: EditorView, position: number): number =>
  state.doc.resolve(position).index()

// Links to addresses

const runAtNode = (runs: readonly LinkRun[], node: number): number =>
  runs.findIndex(({ start, end }) => start <= node && node < end)

const looks = "strong, em, s, u, mark, code, span[data-text-color]"

/** Whether the next element belongs to the same link, whose parts are elements if they look different. */
const goesOn = (link: Element, next: Element): boolean => {
  if (link.getAttribute("href") !== next.getAttribute("href")) return false
  const between = document.createRange()
  between.setStartAfter(link)
  between.setEndBefore(next)
  if (between.toString()) return false
  return [...between.cloneContents().querySelectorAll("*")].every(each => each.matches(looks))
}

/** The index of the link that the element shows. Addresses that aren't shown as links are skipped. */
const drawnRun = (element: Element, runs: readonly LinkRun[]): number => {
  const links = [
    ...(textAround(element)?.querySelectorAll(attributeSelector("externalLink")) ?? []),
  ]
  const own = links.filter(link => !isInReference(link))
  const at = own.indexOf(element)
  if (at < 0) return -1
  const ordinal = own
    .slice(0, at + 1)
    .filter((link, index) => index === 0 || !goesOn(own[index - 1]!, link)).length
  const drawn = runs.flatMap(({ href }, index) => (isOpenableHref(href) ? [index] : []))
  return drawn[ordinal - 1] ?? -1
}

/** The link that an element shows. `spot` is null if the link can't be edited here. */
export const linkSpotFromElement = (
  element: Element,
): { readonly spot: LinkSpot | null; readonly text: string } => {
  const shown = { spot: null, text: element.textContent }
  const blockId = blockIdOf(textAround(element))
  const content = blockId && locateBlock(blockId) && liveBlockContent(blockId)
  if (!blockId || !content) return shown
  const runs = linkRuns(content)
  const view = editorAround(element, blockId)
  const index = view
    ? runAtNode(runs, nodeIndexAt(view, view.posAtDOM(element, 0)))
    : drawnRun(element, runs)
  const run = runs[index]
  if (!run || run.href !== element.getAttribute("href")) return shown
  return { spot: spotIn(blockId, index, run.href), text: run.text }
}

export interface LinkCardAtCaret extends CardAnchor {
  readonly href: string
  readonly text: string
  readonly spot: LinkSpot | null
}

export const linkCardAtCaret = (view: EditorView, state: EditorState): LinkCardAtCaret | null => {
  if (!activeEditor || holdsCode(state)) return null
  const { $from, from } = state.selection
  const runs = linkRuns(editorDocToContent(state.doc.toJSON()))
  const behind = runAtNode(runs, $from.index())
  const index = behind < 0 && !$from.textOffset ? runAtNode(runs, $from.index() - 1) : behind
  const run = runs[index]
  if (!run) return null
  const { href, text } = run
  const anchor = cardAnchorOf(view.coordsAtPos(from))
  return { href, text, spot: spotIn(activeEditor.id, index, href), ...anchor }
}

// Links to notes

interface WikiLinkPlace {
  /** The id of the linked note. */
  readonly target: string
  /** The text that the link shows instead of the note's title, or an empty text. */
  readonly label: string
  readonly spot: LinkSpot
}

const isTagId = (id: string): boolean => {
  const object = outlineStore.getState().objects.get(id)
  return object !== undefined && isTag(object)
}

const wikiLinksOf = (content: InlineContent): WikiLinkNode[] =>
  content.filter(node => node.type === "wikiLink")

const placeOf = (
  blockId: string,
  content: InlineContent,
  index: number,
  target: string,
): WikiLinkPlace | null => {
  const link = wikiLinksOf(content)[index]
  const spot = spotIn(blockId, index, target)
  if (!spot || link?.attrs.id !== target || isTagId(target)) return null
  return { target, label: linkLabel(link.attrs) ?? "", spot }
}

const isEditingCell = (): boolean => outlineStore.getState().editing?.cell !== undefined

export const wikiLinkSpotFromElement = (element: Element): WikiLinkPlace | null => {
  const target = readAttribute(element, "wikiLink")
  const text = textAround(element)
  const blockId = blockIdOf(text)
  const content = blockId && locateBlock(blockId) && liveBlockContent(blockId)
  if (!target || !text || !blockId || !content) return null
  if (isInReference(element) || isEditingCell()) return null
  const links = [...text.querySelectorAll(attributeSelector("wikiLink"))]
  const index = links.filter(link => !isInReference(link)).indexOf(element)
  return placeOf(blockId, content, index, target)
}

export interface WikiEditAtCaret extends WikiLinkPlace, CardAnchor {}

const isWikiLink = (node: Node | null): node is Node => node?.type.name === "wikiLink"

/** The link to a note right before the caret. */
export const wikiEditAtCaret = (view: EditorView, state: EditorState): WikiEditAtCaret | null => {
  const { $from, from } = state.selection
  const link = $from.nodeBefore
  if (!activeEditor || holdsCode(state) || isEditingCell() || !isWikiLink(link)) return null
  const content = editorDocToContent(state.doc.toJSON())
  const index = wikiLinksOf(content.slice(0, $from.index())).length - 1
  const place = placeOf(activeEditor.id, content, index, link.attrs.id)
  const element = view.nodeDOM(from - 1)
  const box = element instanceof Element ? element.getBoundingClientRect() : view.coordsAtPos(from)
  return place && { ...place, ...cardAnchorOf(box) }
}
