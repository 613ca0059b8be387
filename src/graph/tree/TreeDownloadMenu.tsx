/*
 * Offers a menu that saves a tree as Markdown and, for a mind map, downloads or copies it as a
 * PNG. The picture is made from a clone of the SVG on the page: computed styles are written into
 * its elements, the fonts in use are embedded as data, and the serialized text is loaded as an
 * image and drawn. An SVG loaded as an image can't see the page's style sheets or fetch other
 * files, so the text must hold everything it needs. The menu gets its content through callbacks
 * and shows the picture items once a probe has succeeded.
 */
import { Download } from "lucide-react"
import { useEffect, useState } from "react"
import type { TreeForm } from "#core/navigation/notes/viewPreferences.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { translate } from "#model/i18n/translate.ts"
import { exportFileName, exportScale } from "#model/kinds/svgImages.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Menu, MenuContent, MenuItem, MenuTrigger } from "#shared/controls/Menu.tsx"
import { copyPng, dataUrlOf, downloadBlob, drawPng } from "#shared/lib/downloads.ts"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"

// Makes a picture of a mind map that looks the same outside of the page

const margin = 24

/**
 * Copied onto SVG elements. A property that isn't listed here is lost in the picture if it came
 * from a style sheet.
 */
const svgStyles = [
  "fill",
  "fill-opacity",
  "stroke",
  "stroke-width",
  "stroke-opacity",
  "opacity",
  "color",
  "font-family",
  "font-size",
  "font-weight",
  "line-height",
]

const sides = ["top", "right", "bottom", "left"]

/**
 * Copied onto the HTML inside of foreignObject elements. Computed sizes and wrapping rules are
 * among them, so that labels break as on the page.
 */
const htmlStyles = [
  "display",
  "box-sizing",
  "width",
  "max-width",
  "height",
  "color",
  "background-color",
  "opacity",
  "font-family",
  "font-size",
  "font-weight",
  "font-style",
  "line-height",
  "white-space",
  "overflow-wrap",
  "word-break",
  "text-align",
  "unicode-bidi",
  "text-decoration-line",
  "vertical-align",
  ...sides.flatMap(side => [`margin-${side}`, `padding-${side}`]),
  ...["width", "style", "color"].flatMap(part => sides.map(side => `border-${side}-${part}`)),
  "border-radius",
]

const fontDescriptors = ["font-weight", "font-style", "font-stretch", "unicode-range"]

const unquoted = (name: string): string => name.trim().replace(/^["']|["']$/g, "")

const familiesOf = (list: string): string[] => list.split(",").map(unquoted).filter(Boolean)

// Fonts

interface FontRule {
  readonly style: Pick<CSSStyleDeclaration, "getPropertyValue">
  /** The address of the style sheet, to which the font's address is relative. */
  readonly base: string
}

/**
 * Descends into grouping rules such as media queries, which keep the base of their sheet. An
 * imported sheet brings its own.
 */
const fontRulesOf = (rules: CSSRuleList, base: string): FontRule[] =>
  [...rules].flatMap((rule): FontRule[] => {
    // TypeScript doesn't know that `style` is an ordinary style declaration.
    if (rule instanceof CSSFontFaceRule) return [{ style: rule.style as never, base }]
    if (rule instanceof CSSImportRule)
      return rule.styleSheet ? fontRulesOfSheet(rule.styleSheet) : []
    return "cssRules" in rule ? fontRulesOf((rule as CSSGroupingRule).cssRules, base) : []
  })

const fontRulesOfSheet = (sheet: CSSStyleSheet): FontRule[] => {
  try {
    // A style element has no address, so its relative URLs count from the document.
    return fontRulesOf(sheet.cssRules, sheet.href ?? document.baseURI)
  } catch {
    // Style sheets of other sites can't be read.
    return []
  }
}

const asDataUrl = async (url: string): Promise<string> => {
  if (url.startsWith("data:")) return url
  return dataUrlOf(await (await fetch(url)).blob())
}

/** The fonts of these families as data, if the page has loaded them. */
const inlineFontFaces = async (families: ReadonlySet<string>): Promise<string> => {
  // These entries hold absolute addresses, so a font's URL must be resolved against its sheet
  // before it is looked up here.
  const loaded = new Set(performance.getEntriesByType("resource").map(({ name }) => name))
  const faces = [...document.styleSheets].flatMap(fontRulesOfSheet).map(async ({ style, base }) => {
    const [family = ""] = familiesOf(style.getPropertyValue("font-family"))
    // Takes the first url() of the source list. A rule without one, such as a purely local font,
    // adds nothing.
    const source = /url\(([^)]+)\)/.exec(style.getPropertyValue("src"))?.[1]
    if (!source || !families.has(family)) return ""
    const url = new URL(unquoted(source), base).href
    // Browsers load just the font files whose characters occur, so this leaves out unused subsets
    // of a large family.
    if (!url.startsWith("data:") && !loaded.has(url)) return ""
    // A font that can't be fetched is left out, so that it doesn't make the whole picture fail.
    const data = await asDataUrl(url).catch(() => null)
    if (!data) return ""
    // Several faces can share a family name. Without their weight, style and range they would
    // override each other.
    const details = fontDescriptors.flatMap(name => {
      const value = style.getPropertyValue(name)
      return value ? `${name}:${value};` : []
    })
    const name = JSON.stringify(family)
    return `@font-face{font-family:${name};src:url(${JSON.stringify(data)});${details.join("")}}`
  })
  return (await Promise.all(faces)).join("")
}

// The picture

const effectiveBackground = (element: Element | null): string => {
  // When the climb through the parents ends without a color, the picture gets white.
  if (!element) return "#ffffff"
  const color = getComputedStyle(element).backgroundColor
  const isClear = color === "transparent" || /(?:,|\/)\s*0(?:\.0+)?%?\s*\)$/.test(color)
  return color && !isClear ? color : effectiveBackground(element.parentElement)
}

/**
 * Reads from the element on the page, since a clone outside of the document has no computed
 * styles. Also adds the element's font families to `families`, for embedding later.
 */
const copyStyles = (from: Element, to: Element, families: Set<string>): void => {
  const computed = getComputedStyle(from)
  const names = from instanceof SVGElement ? svgStyles : htmlStyles
  const { style } = to as SVGElement | HTMLElement
  for (const name of names) style.setProperty(name, computed.getPropertyValue(name))
  for (const family of familiesOf(computed.fontFamily)) families.add(family)
}

const svgNamespace = "http://www.w3.org/2000/svg"

const serializeMindMapSvg = async (svg: SVGSVGElement) => {
  // The box is in the group's own coordinates, before its transform, so the zoom and position on
  // the page don't affect the size of the picture.
  const box = svg.querySelector<SVGGElement>(":scope > g")?.getBBox()
  if (!box?.width) throw new Error("mindmap empty")
  const clone = svg.cloneNode(true) as SVGSVGElement
  const families = new Set<string>()
  // Both lists are in document order, so equal indexes mean the same element. Nothing may be added
  // to the clone or removed from it before the styles are copied.
  const copies = [clone, ...clone.querySelectorAll("*")]
  for (const [index, element] of [svg, ...svg.querySelectorAll("*")].entries()) {
    copyStyles(element, copies[index]!, families)
  }
  for (const element of clone.querySelectorAll("style, .markmap-highlight")) element.remove()
  for (const element of clone.querySelectorAll("foreignObject")) {
    element.setAttribute("overflow", "visible")
  }
  const css = await inlineFontFaces(families)
  if (css) {
    const style = document.createElementNS(svgNamespace, "style")
    style.textContent = css
    clone.prepend(style)
  }
  // The classes can go only now: the highlight was found by its class above, and the looks are
  // already inline.
  for (const element of [clone, ...clone.querySelectorAll("[class]")]) {
    element.removeAttribute("class")
  }
  const width = Math.ceil(box.width + margin * 2)
  const height = Math.ceil(box.height + margin * 2)
  // Replaces the transform from the page. With box.x = -10 the shift is 24 + 10 = 34, which puts
  // the left edge at 24, the margin.
  clone
    .querySelector(":scope > g")!
    .setAttribute("transform", `translate(${margin - box.x},${margin - box.y})`)
  const background = document.createElementNS(svgNamespace, "rect")
  background.setAttribute("width", "100%")
  background.setAttribute("height", "100%")
  background.setAttribute("fill", effectiveBackground(svg))
  // Comes first among the children, so it is painted beneath the map.
  clone.prepend(background)
  clone.setAttribute("xmlns", svgNamespace)
  clone.setAttribute("width", String(width))
  clone.setAttribute("height", String(height))
  clone.setAttribute("viewBox", `0 0 ${width} ${height}`)
  clone.removeAttribute("aria-label")
  // Inline sizes would win over the width and height attributes set above.
  clone.style.removeProperty("width")
  clone.style.removeProperty("height")
  return { text: new XMLSerializer().serializeToString(clone), width, height }
}

const loadSvg = async (text: string): Promise<HTMLImageElement> => {
  const image = new Image()
  // The text must be encoded, since a bare # as in a color would end the data URL.
  image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(text)}`
  // Rejects if the browser can't decode the picture, which ends the export with an error.
  await image.decode()
  return image
}

/**
 * Rejects when there is no SVG yet or the map is empty, so callers need to handle failure.
 */
export const mindMapToPng = async (svg: SVGSVGElement | null): Promise<Blob> => {
  if (!svg) throw new Error("mindmap not ready")
  const { text, width, height } = await serializeMindMapSvg(svg)
  const image = await loadSvg(text)
  const scale = exportScale(width, height)
  return drawPng(image, width * scale, height * scale)
}

/**
 * Draws a tiny SVG with HTML in it and tries to read the canvas back.
 */
const probe = async (): Promise<boolean> => {
  try {
    const image = await loadSvg(
      `<svg xmlns="${svgNamespace}" width="1" height="1"><foreignObject width="1" height="1"><div xmlns="http://www.w3.org/1999/xhtml">a</div></foreignObject></svg>`,
    )
    const canvas = document.createElement("canvas")
    canvas.width = 1
    canvas.height = 1
    canvas.getContext("2d")!.drawImage(image, 0, 0)
    // The result doesn't matter. A canvas that the browser regards as tainted throws here.
    canvas.toDataURL("image/png")
    return true
  } catch {
    return false
  }
}

/**
 * Kept for the life of the module, so that all menus share one probe.
 */
let probed: Promise<boolean> | null = null

/** Whether the browser lets a page read back a picture with HTML in it. Some refuse that. */
const canDrawForeignObject = (): Promise<boolean> => {
  probed ??= probe()
  return probed
}

interface TreeDownloadMenuProps {
  readonly form: TreeForm
  readonly title: string
  /**
   * Both are functions, so the content is made only when an item is chosen.
   */
  readonly markdown: () => string
  readonly image: () => Promise<Blob>
}

const failed = () => showErrorToast(translate("treeView.imageFailed"))

export const TreeDownloadMenu = ({ form, title, markdown, image }: TreeDownloadMenuProps) => {
  // False until the probe is done, so the picture items are absent at first. Markdown is offered
  // regardless.
  const [canDraw, setCanDraw] = useState(false)
  useEffect(() => {
    void canDrawForeignObject().then(setCanDraw)
  }, [])
  const fileName = (extension: string) =>
    exportFileName(title, null, translate("treeView.fileName"), extension)
  const downloadImage = async () => {
    try {
      downloadBlob(await image(), fileName("png"))
      // Reached only if the picture was made, so failed exports aren't reported as completed.
      emitEvent("export.completed", { format: "tree_png" })
    } catch {
      failed()
    }
  }
  const copyImage = async () => {
    try {
      // Passes on the promise without awaiting it first; a rejection that copyPng lets through
      // ends in the error toast.
      await copyPng(image())
      showToast(translate("treeView.copied"))
      emitEvent("export.completed", { format: "tree_copy" })
    } catch {
      failed()
    }
  }
  const downloadMarkdown = () => {
    const blob = new Blob([markdown()], { type: "text/markdown;charset=utf-8" })
    downloadBlob(blob, fileName("md"))
    emitEvent("export.completed", { format: "tree_markdown" })
  }
  return (
    <Menu>
      <MenuTrigger asChild>
        <IconButton label={translate("treeView.download")} data-tree-download="">
          <Download aria-hidden />
        </IconButton>
      </MenuTrigger>
      <MenuContent side="top" align="end">
        {form === "mindmap" && canDraw && (
          <>
            <MenuItem data-tree-download="png" onSelect={() => void downloadImage()}>
              {translate("treeView.downloadImage")}
            </MenuItem>
            <MenuItem data-tree-download="copy" onSelect={() => void copyImage()}>
              {translate("treeView.copyImage")}
            </MenuItem>
          </>
        )}
        <MenuItem data-tree-download="markdown" onSelect={downloadMarkdown}>
          {translate("treeView.downloadMarkdown")}
        </MenuItem>
      </MenuContent>
    </Menu>
  )
}
