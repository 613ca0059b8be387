/*
 * Shows a diagram in a zoom dialog, with buttons to download it as SVG and to copy its source
 * text. It draws the text through useDiagramSvg and hands the dialog the size from the SVG's view
 * box. The same markup serves for the zoomed view and for the placeholder, which falls back to the
 * status line until there is a drawing.
 */
import { Copy, Download } from "lucide-react"
import type { CodeLanguage } from "#model/blocks/codeLanguages.ts"
import { translate } from "#model/i18n/translate.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { CopyButton } from "../../media/CopyButton.tsx"
import { ZoomDialog } from "../../media/ZoomDialog.tsx"
import { svgViewBoxSize } from "../../media/zoomView.ts"
import { DiagramStatus, openDiagramLink } from "./CodeDiagramView.tsx"
import { codeLanguageLabel } from "./codeLanguageLabel.ts"
import { downloadDiagramSvg } from "./diagramDownload.ts"
import { useDiagramSvg } from "./useDiagramSvg.ts"

interface DiagramFullscreenProps {
  readonly language: CodeLanguage
  readonly text: string
  readonly onClose: () => void
}

export const DiagramFullscreen = ({ language, text, onClose }: DiagramFullscreenProps) => {
  const drawn = useDiagramSvg(language.id, text)
  const { svg } = drawn
  // Stays null without an SVG, so both uses below can test it. Otherwise it holds the props they
  // share: the language attribute for the styles, the link handler and the markup.
  const drawing = svg && {
    ...{ [`data-${language.id}`]: "" },
    onClick: openDiagramLink,
    dangerouslySetInnerHTML: { __html: svg },
  }
  return (
    <ZoomDialog
      title={codeLanguageLabel(language)}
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
