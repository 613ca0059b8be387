/*
 * Draws the tools of a code block: a hint about the Tab key, the menu of languages, extra tools
 * for diagrams and a button that copies the code. The language given by the caller decides the
 * label, the selected entry and whether the diagram tools appear. Choosing another one dispatches
 * a change to the block, and nothing about the choice is stored here.
 */
import { ChevronDown, Copy } from "lucide-react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { codeTabHint } from "#editor/keys/codeKeys.ts"
import type { BlockProps } from "#model/blocks/block.ts"
import { type CodeLanguage, codeLanguages, isDiagramLanguage } from "#model/blocks/codeLanguages.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { labelled } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { CopyButton } from "#outline/media/MediaButtons.tsx"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { KeyCap } from "#shared/controls/KeyHints.tsx"
import {
  Menu,
  MenuContent,
  MenuRadioGroup,
  MenuRadioItem,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"

/**
 * Keyed by language id. An id that isn't listed shows the language's own label, or the id itself
 * if it has none: "mermaid" is translated, while a language with neither entry nor label appears
 * under its id.
 */
const translated: Readonly<Record<string, MessageKey>> = {
  text: "codeLanguages.plainText",
  mermaid: "codeLanguages.mermaidDiagram",
  tikz: "codeLanguages.tikzDiagram",
  math: "codeLanguages.mathFormula",
}

/**
 * Only a few labels are translated, since names of programming languages are the same everywhere.
 */
const codeLanguageLabel = ({ id, label = id }: CodeLanguage): string =>
  translated[id] ? translate(translated[id]) : label

/**
 * Imported on demand, as only blocks in a diagram language draw these tools.
 */
const DiagramViewTools = lazyComponentKeepLoaded(
  async () => (await import("./DiagramViewTools.tsx")).DiagramViewTools,
)

interface CodeBlockHeaderProps {
  readonly id: string
  readonly pane: string
  readonly props: BlockProps | undefined
  readonly language: CodeLanguage
  /**
   * The code as plain text. The copy button takes it as it is, and the diagram tools receive the
   * same string.
   */
  readonly text: string
}

/** The tools on the upper edge of a code block. */
export const CodeBlockHeader = ({ id, pane, props, language, text }: CodeBlockHeaderProps) => (
  <div data-code-header="" data-widget="" className="code-header">
    <CodeTabHint id={id} />
    <LanguageMenu id={id} pane={pane} language={language} />
    {isDiagramLanguage(language.id) && (
      <DiagramViewTools
        id={id}
        pane={pane}
        props={props}
        language={language}
        title={codeLanguageLabel(language)}
        text={text}
      />
    )}
    <CopyButton text={text} icon={Copy} label="codeBlock.copyCode" copied="codeBlock.codeCopied" />
  </div>
)

const CodeTabHint = ({ id }: { readonly id: string }) => {
  // The store holds one hint with the id of one block, so the hint appears in the header of that
  // block and the others draw nothing. The selector yields a boolean instead of the hint, as the
  // header needs to know no more than whether it is meant.
  const isShown = useStateStore(codeTabHint, hint => hint.id === id)
  return (
    isShown && (
      <span role="status" className="code-tab-hint">
        {translate("codeBlock.tabHint")} <KeyCap>Esc</KeyCap> → <KeyCap>Tab</KeyCap>
      </span>
    )
  )
}

interface LanguageMenuProps {
  readonly id: string
  readonly pane: string
  readonly language: CodeLanguage
}

const LanguageMenu = ({ id, pane, language }: LanguageMenuProps) => {
  // Receives the id of the chosen entry, which is the value given to each radio item below.
  const choose = (lang: string) => {
    // Choosing the current language again must not dispatch, since nothing would change, and must
    // not reach the event below either.
    if (lang === language.id) return
    dispatch({ type: "setCodeLang", id, lang }, undefined, pane)
    // Sent only when a block turns into TikZ. Going from "text" to "tikz" emits it once; choosing
    // "tikz" in a block that already is one has returned above.
    if (lang === "tikz") emitEvent("tikz.inserted", { via: "language_menu" })
  }
  return (
    <Menu>
      <HintTooltip label={translate("codeBlock.codeLanguage")}>
        <MenuTrigger
          aria-label={labelled(translate("codeBlock.codeLanguage"), codeLanguageLabel(language))}
          className="code-language touch-area"
        >
          {codeLanguageLabel(language)}
          <ChevronDown aria-hidden />
        </MenuTrigger>
      </HintTooltip>
      <MenuContent aria-label={translate("codeBlock.chooseCodeLanguage")} align="end">
        <MenuRadioGroup value={language.id} onValueChange={choose}>
          {codeLanguages.map(each => (
            <MenuRadioItem key={each.id} value={each.id}>
              {codeLanguageLabel(each)}
            </MenuRadioItem>
          ))}
        </MenuRadioGroup>
      </MenuContent>
    </Menu>
  )
}
