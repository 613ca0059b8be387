/*
 * Shows the drawing made from a code block's text, or a line of text in its place: a hint for
 * blank text, a notice while drawing, the error when that fails. The text goes through
 * useDiagramSvg, and the SVG that comes back is put into the page as markup. On screen, a block
 * with an id gets a resizable frame; printed pages and drawings without an id get a plain one.
 * Clicks on links are caught on the wrapper around the drawing.
 */
import type { MouseEvent } from "react"
import type { BlockProps } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { svgDisplayWidth } from "#model/kinds/svgImages.ts"
import { displayWidthOf } from "#model/links/mediaFiles.ts"
import { openInBrowser } from "#shared/lib/platform.ts"
import { MediaResizeHandle, ResizeWidthBadge, useMediaResize } from "../../media/MediaResize.tsx"
import { type DrawnDiagram, useDiagramSvg } from "./useDiagramSvg.ts"
import "./codeDiagram.css"

/** Links in a drawing have no target, and would replace the application by their page. */
export const openDiagramLink = (event: MouseEvent): void => {
  // The listener sits on the wrapper, so the target may be a shape or a text deep inside the link.
  const link = (event.target as Element).closest("a")
  if (!link) return
  // This comes before the address is checked, so a link such as "mailto:" or "#part" does nothing
  // at all instead of moving the page.
  event.preventDefault()
  const address = link.getAttribute("href") ?? link.getAttribute("xlink:href") ?? ""
  if (/^https?:\/\//i.test(address)) openInBrowser(address)
}

interface CodeDiagramViewProps {
  readonly lang: string
  readonly text: string
  /** Draws in light colours and without buttons. */
  readonly print?: boolean
  readonly blockId?: string
  readonly props?: BlockProps | undefined
}

/** The drawing that the text of a code block describes, or the reason why there is none. */
export const CodeDiagramView = ({
  lang,
  text,
  print = false,
  blockId,
  props,
}: CodeDiagramViewProps) => {
  // The hook has to run on every render, so it stands before the early return for blank text.
  const drawn = useDiagramSvg(lang, text, print)
  const { svg, error } = drawn
  if (!text.trim()) {
    return (
      <div className="code-diagram-line">
        {translate(
          lang === "tikz"
            ? "codeBlock.emptyTikzDiagram"
            : "codeBlock.emptyMermaidDiagramClickToWriteCode",
        )}
      </div>
    )
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Only hears of the links inside.
    // biome-ignore lint/a11y/useKeyWithClickEvents: Enter on a link clicks it.
    <div
      data-code-diagram=""
      {...{ [`data-${lang}`]: "" }}
      data-print-pending={print && !svg && !error ? "" : undefined}
      className="code-diagram"
      onClick={openDiagramLink}
    >
      {svg &&
        (print || !blockId ? (
          <SvgFrame svg={svg} width={displayWidthOf(props)} />
        ) : (
          <CodeDiagramFrame svg={svg} blockId={blockId} props={props} />
        ))}
      <DiagramStatus {...drawn} />
    </div>
  )
}

/**
 * Renders nothing once there is a drawing without an error. If both are set, the message stands
 * below the drawing, since the view shows the SVG whatever the error says.
 */
export const DiagramStatus = ({ svg, error }: DrawnDiagram) => {
  if (error !== null) {
    return (
      <div role="status" data-failed="" className="code-diagram-line">
        {translate("codeBlock.cannotRenderDiagram")}
        {error}
      </div>
    )
  }
  return (
    svg === null && (
      <div className="code-diagram-line">{translate("codeBlock.renderingDiagram")}</div>
    )
  )
}

interface SvgFrameProps {
  readonly svg: string
  readonly width?: number | undefined
}

/**
 * The default applies only to undefined, so a width passed in wins over the drawing's own. With
 * neither, data-sized is left out and the style sets no width.
 */
const SvgFrame = ({ svg, width = svgDisplayWidth(svg) ?? undefined }: SvgFrameProps) => (
  <div
    className="svg-frame"
    data-sized={width === undefined ? undefined : ""}
    style={{ width }}
    // biome-ignore lint/security/noDangerouslySetInnerHtml: The drawing was sanitised when it was made.
    dangerouslySetInnerHTML={{ __html: svg }}
  />
)

interface CodeDiagramFrameProps {
  readonly svg: string
  readonly blockId: string
  readonly props: BlockProps | undefined
}

/**
 * A component of its own, because useMediaResize needs a block id and a hook can't be called
 * conditionally.
 */
const CodeDiagramFrame = ({ svg, blockId, props }: CodeDiagramFrameProps) => {
  const resize = useMediaResize(props, blockId)
  return (
    <div ref={resize.box}>
      <div ref={resize.frame} className="media-frame code-diagram-frame">
        <SvgFrame svg={svg} width={resize.width} />
        <MediaResizeHandle kind="code-diagram" resize={resize} />
        {resize.dragWidth !== null && (
          <ResizeWidthBadge kind="code-diagram" width={resize.dragWidth} />
        )}
      </div>
    </div>
  )
}
