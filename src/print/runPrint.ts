/** Prints a note. While the browser prints, the page contains a copy of the note made for paper. */
import { createElement } from "react"
import { flushSync } from "react-dom"
import { createRoot } from "react-dom/client"
import { readAsset } from "#data/assets/assetFiles.ts"
import { wholeBodyArrives } from "#data/bodies/bodyLoading.ts"
import { noteLayoutOf } from "#data/objects/noteLayouts.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { loadHighlighter } from "#editor/view/codeHighlighter.ts"
import { imageMimeOf } from "#exchange/imageType.ts"
import type { BlockRow } from "#exchange/rowMappers.ts"
import { readNoteRows, readReferencedRows, waitUntilWritten } from "#exports/writtenNote.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { AppError } from "#model/errors/appError.ts"
import type { Language } from "#model/i18n/languages.ts"
import { currentLanguage, translatorFor } from "#model/i18n/translate.ts"
import { svgMime } from "#model/kinds/svgImages.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { PrintArticle } from "./PrintArticle.tsx"
import { buildPrintDocument, expandedEmbedIds, type PrintDocumentModel } from "./printDocument.ts"
import { waitForFonts, waitForImage, waitForPrintRender } from "./printWaits.ts"

// The footer of every page, with the title and page number

/** The text as a CSS string, with special characters escaped. */
const cssString = (text: string): string => {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: These are what would end the string.
  const escaped = text.replace(/["\\\u0000-\u001f\u007f]/g, sign => {
    // A quote is code 22 in hex and becomes a backslash, 22 and a space. The space ends the
    // escape; without it, a following letter such as "a" would be read as another hex digit.
    const code = sign.codePointAt(0)!
    return `\\${code.toString(16)} `
  })
  return `"${escaped}"`
}

/**
 * The footer text is split by a pattern that these markers must match, so they may hold only
 * capital letters between the underscores.
 */
const places = { title: "__PRINT_TITLE__", page: "__PRINT_PAGE__", pages: "__PRINT_PAGES__" }

/** Only the browser knows the page numbers, so the text is divided at their places. */
export const footerRule = (title: string, language: Language): string => {
  const values: Readonly<Record<string, string>> = {
    [places.title]: cssString(title),
    [places.page]: "counter(page)",
    [places.pages]: "counter(pages)",
  }
  // The translation is filled with markers first, and the title is put in after the split, so a
  // title that contains a marker can't add a page number. The group in the pattern keeps the
  // markers as pieces: "__PRINT_PAGE__ of __PRINT_PAGES__" gives counter(page) " of "
  // counter(pages). Empty pieces at the ends are dropped.
  const content = translatorFor(language)("print.footer", places)
    .split(/(__PRINT_[A-Z]+__)/)
    .filter(piece => piece)
    .map(piece => values[piece] ?? cssString(piece))
    .join(" ")
  return `@media print { @page { @bottom-center { content: ${content}; font-size: 9pt; color: #71717a; } } }`
}

interface PrintOptions {
  readonly withProperties: boolean
}

/** Null if the note isn't on this device; then it is printed as a card. */
const readEmbedded = async (
  objectId: string,
): Promise<readonly [string, readonly BlockRow[]] | null> => {
  if (!(await wholeBodyArrives(objectId))) return null
  return [objectId, (await dataStore.loadBlocks({ objectId })).rows]
}

const readDocument = async (
  objectId: string,
  { withProperties }: PrintOptions,
): Promise<PrintDocumentModel> => {
  // Comes before any reading, so that edits still on their way to storage are in the rows.
  await waitUntilWritten()
  const { objects } = outlineStore.getState()
  const object = objects.get(objectId)
  if (!object || !isLive(object)) throw new AppError("export.noNote")
  const rows = await readNoteRows(objectId)
  // Embedded notes are read side by side. Those that give null are left out of the map.
  const found = await Promise.all(expandedEmbedIds(rows, objectId, objects).map(readEmbedded))
  const embedded = new Map(found.filter(entry => entry !== null))
  // Needs the embedded rows too, since embedded notes can refer to blocks of still other notes.
  const referenced = await readReferencedRows([...rows, ...[...embedded.values()].flat()])
  return buildPrintDocument(
    { object, rows, referenced, embedded, layout: noteLayoutOf(objectId), withProperties },
    { language: currentLanguage(), titleOf: id => objects.get(id)?.title ?? id },
  )
}

/**
 * Flattens the tree with each block ahead of its children, so pictures and code deep in the
 * outline are found as well.
 */
const allBlocks = (blocks: readonly BlockSpec[]): BlockSpec[] =>
  blocks.flatMap(block => [block, ...allBlocks(block.children ?? [])])

/** The pictures in the blocks, and whether they are drawings. */
const picturesOf = ({ cover }: PrintDocumentModel, blocks: readonly BlockSpec[]) => {
  // Keyed by asset id, so a picture used several times is opened once.
  const pictures = new Map<string, { readonly isDrawing: boolean }>()
  if (cover && "assetId" in cover) pictures.set(cover.assetId, { isDrawing: false })
  for (const { kind, props } of blocks) {
    const isDrawing = kind === "diagram"
    // Diagrams are printed from their stored preview. For other kinds than images this is false,
    // which the type check below drops.
    const id = isDrawing ? props?.previewId : kind === "image" && props?.assetId
    if (typeof id === "string" && id) pictures.set(id, { isDrawing })
  }
  return pictures
}

/** Pictures that can't be opened are skipped. */
const openPictures = async (
  pictures: ReturnType<typeof picturesOf>,
): Promise<ReadonlyMap<string, string>> => {
  const addresses = new Map<string, string>()
  const open = async (id: string, isDrawing: boolean) => {
    const content = await readAsset(id)
    // Drawings get their type from the block. Other pictures are examined, with PNG as the
    // fallback when no type is found.
    const type = isDrawing ? svgMime : ((await imageMimeOf(content)) ?? "image/png")
    // The address keeps the data in memory until it is revoked, which the remove function of
    // showCopy does.
    addresses.set(id, URL.createObjectURL(new Blob([content], { type })))
  }
  // A picture that fails has no entry in the result, and PrintImage then draws nothing for it.
  await Promise.allSettled(Array.from(pictures, ([id, { isDrawing }]) => open(id, isDrawing)))
  return addresses
}

type Remove = () => void

/**
 * Puts the copy and its footer rule on the page and resolves once the copy can be printed. The
 * caller gets the function that undoes it all: the copy, the style, the picture addresses and the
 * page title.
 */
const showCopy = async (
  model: PrintDocumentModel,
  assets: ReadonlyMap<string, string>,
): Promise<Remove> => {
  const copy = document.createElement("div")
  copy.id = "print-root"
  const footer = document.createElement("style")
  footer.dataset.printPage = ""
  footer.textContent = footerRule(model.title, currentLanguage())
  const titleBefore = document.title
  const errors: unknown[] = []
  // React reports errors of the drawing here instead of throwing them from the render call, so
  // they are collected and checked afterwards.
  const root = createRoot(copy, { onUncaughtError: error => errors.push(error) })
  const remove = () => {
    root.unmount()
    copy.remove()
    footer.remove()
    for (const address of assets.values()) URL.revokeObjectURL(address)
    document.title = titleBefore
  }
  try {
    document.body.append(copy)
    document.head.append(footer)
    // Browsers name the saved file after the page's title.
    document.title = model.title
    // Draws at once; a normal render could still be pending when the next line looks for the first
    // element.
    flushSync(() => root.render(createElement(PrintArticle, { model, assets })))
    if (errors.length || !copy.firstElementChild) {
      console.error("The copy for printing couldn't be drawn", ...errors)
      throw new AppError("print.renderFailed")
    }
    // The order matters: formulas and diagrams may add texts and pictures, so fonts and images are
    // only looked up when those are drawn.
    await waitForPrintRender(copy)
    await waitForFonts(copy)
    await Promise.all(Array.from(copy.querySelectorAll("img"), waitForImage))
    return remove
  } catch (error) {
    // The caller has no remove function yet, so a failed copy must clear itself away.
    remove()
    throw error
  }
}

let isPreparing = false
/** Removes the copy that is on the page now. */
let removeCopy: Remove | null = null

/**
 * Can be called at any time; without a copy it does nothing.
 */
const endPrint = (): void => {
  removeCopy?.()
  removeCopy = null
}

const preparePrint = async (objectId: string, options: PrintOptions): Promise<void> => {
  // Stands before the try block, as its finally would otherwise clear the flag of the preparation
  // that is still running.
  if (isPreparing) throw new AppError("print.busy")
  isPreparing = true
  try {
    // Removes an earlier copy, since some browsers don't report the end of printing.
    endPrint()
    const model = await readDocument(objectId, options)
    // Blocks of embedded notes count too, or their pictures and code would be missed.
    const blocks = allBlocks([
      ...model.sections.flatMap(section => section.blocks),
      ...[...model.embeds.values()].flat(),
    ])
    const assets = await openPictures(picturesOf(model, blocks))
    // Loaded before the copy is drawn, and only if there is code to print.
    if (blocks.some(({ kind }) => kind === "code")) await loadHighlighter()
    // Set only when the copy is complete; on failure it stays null.
    removeCopy = await showCopy(model, assets)
  } finally {
    isPreparing = false
  }
}

export const runPrint = async (objectId: string, options: PrintOptions): Promise<void> => {
  await preparePrint(objectId, options)
  // Added before printing starts, since the event can fire before print() returns. Adding the same
  // function again has no effect, so repeated runs don't pile up listeners.
  addEventListener("afterprint", endPrint, { once: true })
  try {
    print()
  } catch (error) {
    // No print took place, so the copy is removed here rather than by the event.
    removeEventListener("afterprint", endPrint)
    endPrint()
    throw error
  }
}
