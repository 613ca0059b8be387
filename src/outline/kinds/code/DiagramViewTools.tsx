/*
 * The buttons of a diagram block: a menu that chooses between code, drawing or both, a fullscreen
 * view, and a download. The chosen view isn't kept here but read from the block's props, and the
 * menu changes it by dispatching to the store. Fullscreen is local state, and its dialog is
 * mounted only while open. The download draws the text anew for a file instead of saving the SVG
 * on the screen, so it works whichever view is chosen.
 */
import { Code, Copy, Download, type LucideIcon, Maximize2, Rows2, Workflow } from "lucide-react"
import { useState } from "react"
import type { BlockProps } from "#model/blocks/block.ts"
import {
  type CodeLanguage,
  type CodeView,
  codeViewModes,
  codeViewOf,
} from "#model/blocks/codeLanguages.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { CopyButton } from "#outline/media/MediaButtons.tsx"
import { ZoomDialog } from "#outline/media/ZoomDialog.tsx"
import { svgViewBoxSize } from "#outline/media/zoomView.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { downloadBlob } from "#shared/lib/downloads.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { DiagramStatus, openDiagramLink } from "./CodeDiagramView.tsx"
import { mermaidFileSvg } from "./mermaidRender.ts"
import { useDiagramSvg } from "./useDiagramSvg.ts"

/**
 * The Record type demands an entry for each CodeView, so a new view doesn't compile until it has
 * an icon and a label here.
 */
const modes: Readonly<Record<CodeView, { readonly icon: LucideIcon; readonly label: MessageKey }>> =
  {
    code: { icon: Code, label: "codeBlock.showCode" },
    both: { icon: Rows2, label: "codeBlock.showBoth" },
    diagram: { icon: Workflow, label: "codeBlock.showDiagram" },
  }

interface DiagramViewToolsProps {
  readonly id: string
  readonly pane: string
  readonly props: BlockProps | undefined
  readonly language: CodeLanguage
  readonly title: string
  readonly text: string
}

export const DiagramViewTools = (tools: DiagramViewToolsProps) => {
  const { id, pane, props, language, title, text } = tools
  const [isFullscreen, setFullscreen] = useState(false)
  // Text of only spaces or line breaks counts as blank too, which disables fullscreen and
  // download, as there is nothing to draw.
  const isBlank = !text.trim()
  return (
    <>
      <ViewMenu id={id} pane={pane} view={codeViewOf(props)} />
      <IconButton
        size="sm"
        label={translate("codeBlock.viewFullscreen")}
        disabled={isBlank}
        onClick={() => setFullscreen(true)}
      >
        <Maximize2 aria-hidden />
      </IconButton>
      <IconButton
        size="sm"
        label={translate("codeBlock.downloadSvg")}
        disabled={isBlank}
        onClick={() => void downloadDiagramSvg(language.id, text)}
      >
        <Download aria-hidden />
      </IconButton>
      {isFullscreen && (
        <DiagramFullscreen
          language={language}
          title={title}
          text={text}
          onClose={() => setFullscreen(false)}
        />
      )}
    </>
  )
}

interface ViewMenuProps {
  readonly id: string
  readonly pane: string
  readonly view: CodeView
}

/**
 * The trigger wears the icon of the current view, so it changes when the block does, not when the
 * menu is clicked.
 */
const ViewMenu = ({ id, pane, view }: ViewMenuProps) => {
  const [isOpen, setOpen] = useState(false)
  const { icon: Shown } = modes[view]
  const label = translate("codeBlock.viewMode")
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <IconButton size="sm" label={label} data-diagram-shows={view}>
          <Shown aria-hidden />
        </IconButton>
      </PopoverTrigger>
      <PopoverContent label={label} align="end" className="flex w-auto flex-col p-[5px]">
        {codeViewModes.map(mode => {
          const { icon: Icon, label: name } = modes[mode]
          return (
            <button
              key={mode}
              type="button"
              aria-pressed={mode === view}
              className="code-view"
              onClick={() => {
                // The new view comes back through the view prop once the store has changed the
                // block. Nothing is set locally except that the menu closes.
                dispatch({ type: "setCodeView", id, view: mode }, undefined, pane)
                setOpen(false)
              }}
            >
              <Icon aria-hidden />
              {translate(name)}
            </button>
          )
        })}
      </PopoverContent>
    </Popover>
  )
}

/**
 * TikZ's part is imported only when such a file is asked for. Any other language is taken for
 * Mermaid, so callers must pass a diagram language. Mermaid files are drawn in the light colours
 * of print, even when the application is dark.
 */
const svgFile = async (lang: string, text: string): Promise<Blob> =>
  lang === "tikz"
    ? (await import("./tikz/tikzFonts.ts")).tikzSvgFile(text)
    : new Blob([await mermaidFileSvg(text)], { type: "image/svg+xml" })

/**
 * Drawing and saving share one try, so a syntax error in the diagram ends in the same toast as a
 * failed import. The promise therefore doesn't reject for these, and the click handlers can drop
 * it with void. The file is named after the language, as in "tikz.svg".
 */
const downloadDiagramSvg = async (lang: string, text: string): Promise<void> => {
  try {
    downloadBlob(await svgFile(lang, text), `${lang}.svg`)
  } catch (error) {
    console.warn("A diagram couldn't be downloaded", error)
    showErrorToast(translate("codeBlock.cannotDownloadDiagram"))
  }
}

interface DiagramFullscreenProps
  extends Pick<DiagramViewToolsProps, "language" | "title" | "text"> {
  readonly onClose: () => void
}

/**
 * Mounted anew each time it opens, so it asks useDiagramSvg for its own drawing instead of getting
 * one passed in.
 */
const DiagramFullscreen = ({ language, title, text, onClose }: DiagramFullscreenProps) => {
  const drawn = useDiagramSvg(language.id, text)
  const { svg } = drawn
  // Null until there is an SVG. The dialog then gets no size and shows the status line as its
  // placeholder.
  const drawing = svg && {
    ...{ [`data-${language.id}`]: "" },
    onClick: openDiagramLink,
    dangerouslySetInnerHTML: { __html: svg },
  }
  return (
    <ZoomDialog
      title={title}
      size={svg ? svgViewBoxSize(svg) : null}
      tools={
        <>
          <IconButton
            label={translate("codeBlock.downloadSvg")}
            onClick={() => void downloadDiagramSvg(language.id, text)}
          >
            <Download aria-hidden />
          </IconButton>
          <CopyButton
            text={text}
            icon={Copy}
            label="codeBlock.copyCode"
            copied="codeBlock.codeCopied"
          />
        </>
      }
      render={style => drawing && <div className="svg-filling" style={style} {...drawing} />}
      placeholder={
        drawing ? <div className="svg-fitted" {...drawing} /> : <DiagramStatus {...drawn} />
      }
      onClose={onClose}
    />
  )
}
