/*
 * Defines how a code block looks as a row of the outline. The language and the stored view decide
 * together whether the row holds a listing, a drawing, a formula or a mix. The body component and
 * the height estimate both ask shownOf, so they agree on what is shown.
 */
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import type { Block } from "#model/blocks/block.ts"
import {
  type CodeView,
  codeLanguageInfo,
  codeViewOf,
  isDiagramLanguage,
} from "#model/blocks/codeLanguages.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { translate } from "#model/i18n/translate.ts"
import type { RowContext, RowKind } from "../rowKind.ts"
import { TextBox } from "../TextBox.tsx"
import { CodeBlockHeader } from "./CodeBlockHeader.tsx"
import { CODE_FOLD_LINES, CodeListing } from "./CodeListing.tsx"
import "./code.css"
import { MathSpan } from "#editor/view/mathTypesetter.tsx"

/**
 * The dynamic import keeps the diagram view out of the code that loads with ordinary rows.
 */
const CodeDiagramView = lazyComponentKeepLoaded(
  async () => (await import("./CodeDiagramView.tsx")).CodeDiagramView,
)

/** Whether the row shows the code or its drawing while nobody edits it. */
const shownOf = ({ props }: Block): { lang: string; view: CodeView } => {
  // Props may hold anything under lang, so what isn't a string becomes null and codeLanguageInfo
  // picks the language.
  const lang = codeLanguageInfo(typeof props?.lang === "string" ? props.lang : null).id
  if (isDiagramLanguage(lang)) return { lang, view: codeViewOf(props) }
  // Formulas have no choice of view: the typeset result stands in for the listing.
  return { lang, view: lang === "math" ? "diagram" : "code" }
}

const CodeBlock = (row: RowContext) => {
  const { id, pane, block, editing } = row
  const { props } = block
  const { lang, view } = shownOf(block)
  const text = contentPlainText(block.content)
  // While a diagram is edited, its drawing shows even in the code view, as a preview. The key on
  // the view remounts it when the language changes, so no state of the former language remains.
  const isDiagram = isDiagramLanguage(lang)
  return (
    <TextBox
      row={row}
      lang={null}
      data-code-box={isDiagram ? "diagram" : undefined}
      data-bare={isDiagram && view === "diagram" && !editing ? "" : undefined}
      before={
        <CodeBlockHeader
          id={id}
          pane={pane}
          props={props}
          language={codeLanguageInfo(lang)}
          text={text}
        />
      }
      after={
        <>
          {isDiagram && (editing || view !== "code") && (
            <CodeDiagramView key={lang} lang={lang} text={text} blockId={id} props={props} />
          )}
          {lang === "math" && (
            <MathBlockView text={text} empty={translate("codeBlock.emptyFormula")} />
          )}
        </>
      }
    >
      {view === "diagram" ? null : <CodeListing id={id} text={text} lang={lang} />}
    </TextBox>
  )
}

const lineHeight = 20.8
const diagramHeight = 300

/**
 * Estimates a row's height in pixels from its text alone. 25 lines of plain code give 20 × 20.8 +
 * 30 for the fold button + 25 = 471; three lines of a diagram shown with its code give 62.4 + 25 +
 * 300 = 387.4.
 */
const guessHeight = (block: Block): number => {
  const { lang, view } = shownOf(block)
  if (lang === "math") return 90
  const lines = contentPlainText(block.content).split("\n").length
  const listing = Math.min(lines, CODE_FOLD_LINES) * lineHeight + (lines > CODE_FOLD_LINES ? 30 : 0)
  return 25 + (view === "diagram" ? 0 : listing) + (view === "code" ? 0 : diagramHeight)
}

export const code: RowKind = {
  layout: { row: "row-boxed", marker: "h-9.5", text: "row-box row-code", height: 46, line: 21 },
  body: row => <CodeBlock {...row} />,
  height: guessHeight,
  hasHandle: true,
}

interface MathBlockViewProps {
  readonly text: string
  /** Shown when there is no formula yet. */
  readonly empty: string
}

const MathBlockView = ({ text, empty }: MathBlockViewProps) =>
  text.trim() ? (
    <div data-math-block="" className="code-formula">
      <MathSpan tex={text} display rawLength={text.length} />
    </div>
  ) : (
    <div className="text-muted-foreground">{empty}</div>
  )
