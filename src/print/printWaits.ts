/** What a print waits for: all of the copy must be drawn before the browser takes it. */
import { AppError } from "#model/errors/appError.ts"

const nextFrame = () => new Promise(resolve => requestAnimationFrame(resolve))

const longestDialogMs = 1000

/** The dialog fades out, and must not stand on the paper. */
export const waitForDialogGone = async (): Promise<void> => {
  const end = performance.now() + longestDialogMs
  const dialog = '[data-print-dialog], [data-slot="dialog-overlay"]'
  do await nextFrame()
  while (document.querySelector(dialog) && performance.now() < end)
  await nextFrame()
}

const longestDrawingMs = 30_000

/** Formulas and diagrams are drawn after the rest. */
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
 * The browser loads fonts for what it shows, and the copy isn't shown. Fonts come in pieces, so each
 * is asked for with the text that needs it.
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

/** One that can't be shown leaves no gap. */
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
