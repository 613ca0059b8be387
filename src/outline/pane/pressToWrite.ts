/**
 * A press on the free space of a page is writing: the caret goes into the line beside it, or to the end of
 * the text, whatever stands below that.
 */
import { flushSync } from "react-dom"
import { clickTolerance } from "#core/navigation/links/textLinks.ts"
import { mainNoteId } from "#core/navigation/notes/currentNote.ts"
import { getRouter, isLeftForNote } from "#core/navigation/routes/router.ts"
import { objectIdOfPath } from "#core/navigation/routes/routes.ts"
import { activePanelTab, panelPaneKey, panelStore } from "#core/navigation/tabs/panel.ts"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { expectCaret, isCaretComing } from "#editor/surface/comingCaret.ts"
import { writeAtEnd } from "#editor/surface/endOfText.ts"
import { existingNote } from "#editor/surface/typedText.ts"
import { translate } from "#model/i18n/translate.ts"
import { holdsCaret } from "#model/ops/blockContent.ts"
import { type CaretRequest, notePane, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { attributeSelector, blockIdOf, readAttribute } from "#shared/lib/domAttributes.ts"
import { pageOfFreeSpace } from "#shared/lib/freeSpace.ts"
import { isOverlayOpen } from "#shared/lib/overlays.ts"
import { cellOf, isPaneDrawn } from "../selection/rowElements.ts"
import { enterHandlerFor } from "../state/blockRegistries.ts"

const outline = attributeSelector("outline")

interface Line {
  readonly id: string
  readonly pane: string
  /** The row of a block, or one of its table. */
  readonly row: Element
  readonly box: DOMRect
  /** For a task, whose title is a field. */
  readonly enter: ((id: string) => void) | undefined
}

/** Those of the page's own text, its parts and its tabs, and not of what is shown in it. */
const linesOf = (page: Element, base: string): readonly Line[] =>
  [...page.querySelectorAll(`${outline} ${attributeSelector("blockRow")}`)].flatMap(blockRow => {
    const pane = readAttribute(blockRow.closest(outline), "pane")
    const id = blockIdOf(blockRow)
    if (!pane || !id || notePane(pane) !== base) return []
    const block = resolvePane(outlineStore.getState(), pane)?.tree.blocks.get(id)
    const enter = block && enterHandlerFor(block)?.enter
    const isTable = block?.kind === "table"
    if (!block || !(enter || isTable || holdsCaret(block))) return []
    const rows = isTable ? [...blockRow.querySelectorAll("tr")] : [blockRow]
    return rows.map(row => ({ id, pane, row, box: row.getBoundingClientRect(), enter }))
  })

const distanceTo = ({ box: { top, bottom } }: Line, y: number): number =>
  Math.max(top - y, y - bottom, 0)

/** What can be seen stays where it is: of a long line the end may be far away, and not the words beside. */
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

/** Short words leave most of their row empty, and so does the editor around them. */
const middleOfWords = ({ row }: Line): number => {
  const text = row.querySelector(attributeSelector("blockText"))
  const words = document.createRange()
  words.selectNodeContents(text?.querySelector("p") ?? text ?? row)
  const { left, right } = words.getBoundingClientRect()
  return (left + right) / 2
}

const writeAt = (page: Element, base: string, event: MouseEvent): void => {
  const { clientX, clientY } = event
  const lines = linesOf(page, base)
  const nearest = lines.reduce<Line | null>(
    (best, line) => (best && distanceTo(best, clientY) <= distanceTo(line, clientY) ? best : line),
    null,
  )
  if (!nearest || !lines.some(({ box }) => box.bottom > clientY)) {
    writeAtEnd(base)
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

/** The note that the page shows, or is about to. */
const noteOf = (page: Element): { readonly id: string; readonly pane: string } | null => {
  if (page.matches(attributeSelector("scroll"))) {
    const id = objectIdOfPath(getRouter().state.location.pathname) ?? mainNoteId()
    return id ? { id, pane: "main" } : null
  }
  const tab = activePanelTab(panelStore.getState())
  return tab ? { id: tab.objectId, pane: panelPaneKey(tab.id) } : null
}

/** Where the text will be. */
const awaitText = (page: Element, expectNote: () => void): void => {
  const note = noteOf(page)
  if (!note) {
    if (page.matches(attributeSelector("scroll"))) expectNote()
    return
  }
  const to = { pane: note.pane, line: "end" } as const
  expectCaret(document.body, existingNote(note.id), { label: translate("blockMenu.text"), to })
}

const isLeft = (page: Element): boolean =>
  page.matches(attributeSelector("scroll")) && isLeftForNote(getRouter().state)

const writeInPage = (page: Element, event: MouseEvent, expectNote: () => void): void => {
  if (isLeft(page)) {
    if (!isCaretComing()) awaitText(page, expectNote)
    return
  }
  const text = page.querySelector(`${outline}:not([data-nested])`)
  const pane = readAttribute(text, "pane")
  // A day without a note begins with it.
  const start = page.querySelector<HTMLElement>("[data-start-writing=day]:enabled")
  if (pane && isPaneDrawn(pane)) writeAt(page, pane, event)
  // What is typed already has its place.
  else if (isCaretComing()) return
  else if (start) start.click()
  else awaitText(page, expectNote)
}

/** Where the last of what the page shows ends; its column goes on below that. */
const endOfContent = (page: Element): number => {
  const column = page.lastElementChild!
  return (
    column.getBoundingClientRect().bottom -
    Number.parseFloat(getComputedStyle(column).paddingBottom)
  )
}

/** The free space under the text, and that under all of the page while the end of the text is in sight. */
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
  /** The press before it may have led here. */
  readonly isLed: boolean
}

/** What stands in the main area and in the panel, or is on its way there. */
const placesNow = (): string =>
  `${getRouter().state.location.pathname} ${activePanelTab(panelStore.getState())?.objectId}`

/**
 * Answers the function that stops it. `expectNote` is for a page of which nobody knows yet whether it has
 * a note.
 */
export const writeWherePressed = (expectNote: () => void): (() => void) => {
  const listening = new AbortController()
  const { signal } = listening
  let press: Press | null = null
  let places = ""
  const begin = ({ target, button, pointerType, clientX: x, clientY: y }: PointerEvent) => {
    // With a menu open, the press only closes that. It does so once it hears of the press.
    const isPlain = button === 0 && !isOverlayOpen(["menu", "dialog"])
    const page = isPlain ? pageOfFreeSpace(target) : null
    const isLed = places !== placesNow()
    places = placesNow()
    press = page && { page, x, y, isFinger: pointerType === "touch", isLed }
  }
  const notice = ({ defaultPrevented }: MouseEvent) => {
    // Somebody has taken it; a coming caret does so to keep the focus.
    if (defaultPrevented && !isCaretComing()) press = null
  }
  const end = (event: MouseEvent) => {
    const begun = press
    press = null
    if (!begun || event.defaultPrevented || currentPref(readingModePref)) return
    // A double click on a link ends on the page that it opens, and isn't meant for that.
    if (event.detail > 1 && begun.isLed) return
    // Whoever has drawn a selection wants that.
    if (Math.hypot(event.clientX - begun.x, event.clientY - begun.y) > clickTolerance) return
    // A finger elsewhere only reads, and wants no keyboard.
    if (begun.isFinger && !isUnderText(begun.page, begun.y)) return
    flushSync(() => writeInPage(begun.page, event, expectNote))
  }
  addEventListener("pointerdown", begin, { capture: true, signal })
  document.addEventListener("mousedown", notice, { signal })
  document.addEventListener("click", end, { signal })
  return () => listening.abort()
}
