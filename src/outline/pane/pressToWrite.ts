/**
 * A press on the free space of a page begins to write: the caret goes into the line or title beside the
 * pointer, or to the end of the text, even if other things stand below it.
 */
import { flushSync } from "react-dom"
import { clickTolerance } from "#core/navigation/links/textLinks.ts"
import { getRouter, isNoteOnItsWay } from "#core/navigation/routes/router.ts"
import { activePanelTab, panelPaneKey, panelStore } from "#core/navigation/tabs/panel.ts"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { writeAtEnd } from "#editor/nextWord/arrival.ts"
import { expectCaret, isCaretComing } from "#editor/nextWord/comingCaret.ts"
import { existingNote } from "#editor/nextWord/typedText.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import { holdsCaret } from "#model/ops/blockContent.ts"
import { type CaretRequest, notePane, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { attributeSelector, blockIdOf, cellOf, readAttribute } from "#shared/lib/domAttributes.ts"
import { pageOfFreeSpace } from "#shared/lib/freeSpace.ts"
import { isOverlayOpen } from "#shared/lib/overlays.ts"
import { distanceTo, isPaneDrawn } from "../selection/rowElements.ts"
import { enterHandlerFor } from "../state/blockRegistries.ts"

const outline = attributeSelector("outline")

interface Line {
  readonly id: string
  readonly pane: string
  /** The row of the block, or a row of its table. */
  readonly row: Element
  readonly box: DOMRect
  /** For a task, whose title is an input field: begins to edit it. */
  readonly enter: ((id: string) => void) | undefined
}

/** The lines of the page's own text, its parts and tabs, without those of embedded notes. */
const linesOf = (page: Element, base: string): readonly Line[] =>
  [...page.querySelectorAll(`${outline} ${attributeSelector("blockRow")}`)].flatMap(blockRow => {
    const pane = readAttribute(blockRow.closest(outline), "pane")
    const id = blockIdOf(blockRow)
    if (!pane || !id || notePane(pane) !== base) return []
    const block = resolvePane(outlineStore.getState(), pane)?.tree.blocks.get(id)
    const enter = block && enterHandlerFor(block)?.enter
    const hasCells = kindHolds(block?.kind, "cells")
    if (!block || !(enter || hasCells || holdsCaret(block))) return []
    const rows = hasCells ? [...blockRow.querySelectorAll("tr")] : [blockRow]
    return rows.map(row => ({ id, pane, row, box: row.getBoundingClientRect(), enter }))
  })

/**
 * Chooses an end of the line, unless that isn't visible: then the caret goes near the pointer, so
 * that the page doesn't scroll.
 */
const caretAt = (
  page: Element,
  { box }: Line,
  { clientX: x, clientY: y }: MouseEvent,
  end: "start" | "end",
): CaretRequest => {
  const { top, bottom } = page.getBoundingClientRect()
  if (box.top >= top && box.bottom <= bottom) return { unscrolled: end }
  return box.top <= y && box.bottom >= y ? { x, y } : end
}

/** Measured from the words themselves, since a short text fills only a part of its row. */
const middleOfWords = ({ row }: Line): number => {
  const text = row.querySelector(attributeSelector("blockText"))
  const words = document.createRange()
  words.selectNodeContents(text?.querySelector("p") ?? text ?? row)
  const { left, right } = words.getBoundingClientRect()
  return (left + right) / 2
}

/** Keeps what is typed until the text is there. `expectPage` does that for the page in the address. */
const awaitText = (page: Element, expectPage: () => void): void => {
  const tab = activePanelTab(panelStore.getState())
  if (page.matches(attributeSelector("scroll"))) expectPage()
  else if (tab) {
    const to = { pane: panelPaneKey(tab.id), line: "end" } as const
    expectCaret(existingNote(tab.objectId), { to })
  }
}

const writeAt = (page: Element, base: string, event: MouseEvent, expectPage: () => void): void => {
  const { clientX, clientY } = event
  const lines = linesOf(page, base)
  const nearest = lines.reduce<Line | null>(
    (best, line) =>
      best && distanceTo(best.box, clientY) <= distanceTo(line.box, clientY) ? best : line,
    null,
  )
  if (!nearest || !lines.some(({ box }) => box.bottom > clientY)) {
    if (!writeAtEnd(base) && !isCaretComing()) awaitText(page, expectPage)
    return
  }
  const { id, pane, row, enter } = nearest
  if (enter) {
    enter(id)
    return
  }
  const isBefore = clientX < middleOfWords(nearest)
  const cell = cellOf([...row.querySelectorAll("[data-cell]")].at(isBefore ? 0 : -1))
  const caret = caretAt(page, nearest, event, isBefore ? "start" : "end")
  setEditing({ id, pane, caret, ...(cell && { cell }) })
}

/** The title, if the press is beside it. */
const titleBeside = (page: Element, { clientY: y }: MouseEvent): HTMLElement | null => {
  const title = page.querySelector<HTMLElement>(
    "[data-note-title] textarea, [data-path-title] button",
  )
  const box = title?.getBoundingClientRect()
  return title && box && box.top <= y && y <= box.bottom ? title : null
}

const writeInTitle = (title: HTMLElement, { clientX }: MouseEvent): void => {
  title.focus({ preventScroll: true })
  if (!(title instanceof HTMLTextAreaElement)) return
  const isBefore = clientX < title.getBoundingClientRect().left
  const caret = isBefore ? 0 : title.value.length
  title.setSelectionRange(caret, caret)
}

const showsOldNote = (page: Element): boolean =>
  page.matches(attributeSelector("scroll")) && isNoteOnItsWay(getRouter().state)

const writeInPage = (page: Element, event: MouseEvent, expectPage: () => void): void => {
  if (showsOldNote(page)) {
    if (!isCaretComing()) awaitText(page, expectPage)
    return
  }
  const title = titleBeside(page, event)
  if (title) {
    writeInTitle(title, event)
    return
  }
  const text = page.querySelector(`${outline}:not([data-nested])`)
  const pane = readAttribute(text, "pane")
  if (pane && isPaneDrawn(pane)) writeAt(page, pane, event, expectPage)
  else if (!isCaretComing()) awaitText(page, expectPage)
}

/** The lower end of what the page shows. The column itself goes on below that. */
const endOfContent = (page: Element): number => {
  const column = page.lastElementChild!
  return (
    column.getBoundingClientRect().bottom -
    Number.parseFloat(getComputedStyle(column).paddingBottom)
  )
}

/**
 * Whether the press was on the free space below the text. While the end of the text is visible,
 * that includes the space below everything else on the page.
 */
const isUnderText = (page: Element, y: number): boolean => {
  const tail = page.querySelector("[data-outline-tail]")
  const box = tail?.getBoundingClientRect()
  if (!tail || !box || y < box.top) return false
  if (y < box.bottom) return true
  const isInSight = box.top >= page.getBoundingClientRect().top
  return isInSight && y > endOfContent(page)
}

interface Press {
  readonly page: Element
  readonly x: number
  readonly y: number
  readonly isFinger: boolean
}

/** Starts listening, and returns a function that ends this. */
export const writeWherePressed = (expectPage: () => void): (() => void) => {
  const listening = new AbortController()
  const { signal } = listening
  let press: Press | null = null
  const begin = ({ target, button, pointerType, clientX: x, clientY: y }: PointerEvent) => {
    // A press while a menu is open only closes the menu. The menu still counts as open here, since
    // it closes at the same event.
    const isPlain = button === 0 && !isOverlayOpen(["menu", "dialog"])
    const page = isPlain ? pageOfFreeSpace(target) : null
    press = page && { page, x, y, isFinger: pointerType === "touch" }
  }
  const notice = ({ defaultPrevented }: MouseEvent) => {
    // Another listener handles the press. A coming caret also prevents the default, but only to
    // keep the focus.
    if (defaultPrevented && !isCaretComing()) press = null
  }
  const end = (event: MouseEvent) => {
    const begun = press
    press = null
    if (!begun || event.defaultPrevented || currentPref(readingModePref)) return
    // The user has dragged, to select something.
    if (Math.hypot(event.clientX - begun.x, event.clientY - begun.y) > clickTolerance) return
    // Elsewhere a finger only reads, and the keyboard must not appear.
    if (begun.isFinger && !isUnderText(begun.page, begun.y)) return
    flushSync(() => writeInPage(begun.page, event, expectPage))
  }
  addEventListener("pointerdown", begin, { capture: true, signal })
  document.addEventListener("mousedown", notice, { signal })
  document.addEventListener("click", end, { signal })
  return () => listening.abort()
}
