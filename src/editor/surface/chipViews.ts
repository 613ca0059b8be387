/**
 * Draws links to notes and references to blocks in the editor, and updates them when their targets change.
 */
import type { Node } from "prosemirror-model"
import type { NodeView } from "prosemirror-view"
import { showRefBlock } from "#data/store/refBlocks.ts"
import { linkLabel } from "#model/content/contentText.ts"
import type { WikiLinkAttrs } from "#model/content/inlineContent.ts"
import { onLanguageChange } from "#model/i18n/translate.ts"
import { objectClassToken } from "#model/objects/classRegistry.ts"
import {
  currentPane,
  knownBlock,
  linkedObject,
  livingNote,
  type OutlineState,
  resolvePane,
} from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { splitTitleParent } from "#model/titles/titlePaths.ts"
import { domAttributes } from "#shared/lib/domAttributes.ts"
import {
  blockRefClass,
  blockRefText,
  missingReason,
  objectTitleOrMissing,
  refSourceTitle,
} from "../content/linkLooks.ts"

type ChipType = "wikiLink" | "blockRef"

const setAttribute = (element: Element, name: string, value: string | null | undefined): void => {
  if (value) element.setAttribute(name, value)
  else element.removeAttribute(name)
}

const drawWikiLink = (element: HTMLElement, attrs: WikiLinkAttrs): void => {
  const object = linkedObject(outlineStore.getState(), attrs.id)
  const label = linkLabel(attrs)
  const title = objectTitleOrMissing(attrs.id)
  const { parent, leaf } = splitTitleParent(title)
  if (label || !parent) element.textContent = label ?? title
  else {
    const dimmed = document.createElement("span")
    dimmed.className = "opacity-55"
    dimmed.setAttribute("data-path-parent", "")
    dimmed.textContent = parent
    element.replaceChildren(dimmed, leaf)
  }
  const gone = missingReason(object)
  element.dataset.class = objectClassToken(object)
  element.style.textDecorationLine = gone ? "line-through" : ""
  setAttribute(element, "title", gone)
  setAttribute(element, domAttributes.wikiLabel, label)
}

const drawBlockRef = (element: HTMLElement, id: string): void => {
  const state = outlineStore.getState()
  const here = resolvePane(state, currentPane(state))?.objectId
  const source = refSourceTitle(livingNote(state, { blockId: id }), here, state.objects)
  element.textContent = blockRefText(id)
  setAttribute(element, "data-ref-source", source)
}

/** The record by whose changes the link is drawn anew. */
const subjectOf = (state: OutlineState, type: ChipType, id: string): unknown =>
  type === "wikiLink" ? linkedObject(state, id) : knownBlock(state, id)

export const inlineAtomView = ({ attrs }: Node, type: ChipType): NodeView => {
  const id: string = attrs.id
  const element = document.createElement("span")
  element.className = type === "wikiLink" ? "wiki-link" : blockRefClass
  element.setAttribute(domAttributes[type], id)
  const draw = () =>
    type === "wikiLink" ? drawWikiLink(element, attrs as WikiLinkAttrs) : drawBlockRef(element, id)
  draw()
  if (type === "blockRef" && subjectOf(outlineStore.getState(), type, id) === undefined) {
    showRefBlock(id)
  }
  const endLanguage = onLanguageChange(draw)
  const endStore = outlineStore.subscribe((state, previous) => {
    if (subjectOf(state, type, id) !== subjectOf(previous, type, id)) draw()
  })
  return {
    dom: element,
    ignoreMutation: () => true,
    destroy: () => {
      endLanguage()
      endStore()
    },
  }
}
