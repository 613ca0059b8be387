/** Waits until everything in the copy is drawn, before the browser prints it. */
import { AppError } from "#model/errors/appError.ts"

const nextFrame = () => new Promise(resolve => requestAnimationFrame(resolve))

const longestDialogMs = 1000

/** Waits until the dialog has faded out, or it would be printed. */
export const waitForDialogGone = async (): Promise<void> => {
  const end = performance.now() + longestDialogMs
  const dialog = '[data-print-dialog], [data-slot="dialog-overlay"]'
  do await nextFrame()
  while (document.querySelector(dialog) && performance.now() < end)
  await nextFrame()
}

const longestDrawingMs = 30_000

/** Waits for formulas and diagrams, which are drawn later. */
export const waitForPrintRender = (copy: Element): Promise<void> =>
  new Promise((resolve, reject) => {
    const isDrawn = () => !copy.querySelector('[data-print-pending], [data-math="loading"]')
    if (isDrawn()) {
      resolve()
      return
    }
    const end = () => {
      clearTimeout(timer)
      observer.disconnect()
    }
    const observer = new MutationObserver(() => {
      if (!isDrawn()) return
      end()
      resolve()
    })
    const timer = setTimeout(() => {
      end()
      reject(new AppError("print.renderTimeout"))
    }, longestDrawingMs)
    observer.observe(copy, { subtree: true, childList: true, attributes: true })
  })

/**
 * Loads the fonts of the copy, as browsers only do that for visible texts. Fonts consist of several
 * files, so each is requested with the letters that need it.
 */
export const waitForFonts = async (copy: Element): Promise<void> => {
  const texts = new Map<string, Set<string>>()
  const nodes = document.createTreeWalker(copy, NodeFilter.SHOW_TEXT)
  while (nodes.nextNode()) {
    const { parentElement, data } = nodes.currentNode as Text
    if (!parentElement) continue
    const { fontStyle, fontWeight, fontSize, fontFamily } = getComputedStyle(parentElement)
    const font = `${fontStyle} ${fontWeight} ${fontSize} ${fontFamily}`
    const characters = texts.get(font) ?? new Set()
    texts.set(font, characters)
    for (const character of data) characters.add(character)
  }
  await Promise.allSettled(
    Array.from(texts, ([font, characters]) => document.fonts.load(font, [...characters].join(""))),
  )
  await document.fonts.ready
}

const longestImageMs = 15_000

/** Waits for the picture, and hides one that can't be shown. */
export const waitForImage = async (image: HTMLImageElement): Promise<void> => {
  if (!image.complete) {
    await new Promise(resolve => {
      const timer = setTimeout(resolve, longestImageMs)
      const end = () => {
        clearTimeout(timer)
        resolve(undefined)
      }
      image.addEventListener("load", end, { once: true })
      image.addEventListener("error", end, { once: true })
    })
  }
  image.hidden = !image.complete || image.naturalWidth === 0
}
