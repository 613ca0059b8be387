/** Turns Markdown and addresses into formatted text and links as soon as they are complete. */
import type { Mark, Node } from "prosemirror-model"
import { Plugin, type Transaction } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { emphasisBegins, isPartOfWords } from "#exchange/markdown/emphasis.ts"
import { splitMath } from "#exchange/markdown/formulas.ts"
import { markdownToInline } from "#exchange/markdown/markdownInlineReader.ts"
import { findLinks, markdownLinkFinder, openableHref } from "#exchange/markdown/textScanners.ts"
import { objectCharacter } from "#model/content/contentText.ts"
import type { InlineMark } from "#model/content/inlineContent.ts"
import { linkWindowTarget } from "#model/links/fileLinks.ts"
import { historyGroup, setUndoCaret } from "#model/store/outlineStore.ts"
import { currentHighlightColor } from "../content/colors.ts"
import { editorSchema } from "../content/schema.ts"
import { afterComposition } from "./composition.ts"
import { holdsCode, textStart } from "./editorText.ts"
import { isInCode } from "./markCommands.ts"

const { code, link } = editorSchema.marks

/** Converts typed text as a step of its own, so that an undo restores the text as it was typed. */
export const dispatchConversion = (view: EditorView, change: Transaction): void => {
  const caret = view.state.selection.from - textStart
  historyGroup(() => {
    view.dispatch(change)
    setUndoCaret(caret)
  })
}

/** Passed to the Markdown reader so that it finds no links. */
const linkMark: InlineMark = { type: "link", attrs: { href: "" } }

/** Adds formatting to a change that has typed text up to the caret. False if the rule doesn't apply. */
type InputRule = (change: Transaction, text: string) => boolean

/**
 * The text before the caret. Inline code and links to notes are replaced by placeholders, since they
 * contain no markup.
 */
export const writtenText = (doc: Node, caret: number): string => {
  let text = ""
  doc.firstChild!.forEach(node => {
    const isText = node.isText && !code.isInSet(node.marks)
    if (node.type.name === "hardBreak") text += "\n"
    else text += isText ? node.text : objectCharacter.repeat(node.nodeSize)
  })
  return text.slice(0, caret - textStart)
}

/** Behind a letter, a backquote is an apostrophe, as in "geht`s", unless it ends before the next blank. */
const codeOrApostrophe = /(?<![\p{Lu}\p{Ll}])`[^`]*`|(?<=[\p{Lu}\p{Ll}])`[^`\s]*[`\s]/gu

/** Whether a backquote is open, behind which code is being typed. */
export const isInOpenCode = (text: string): boolean =>
  text.replace(codeOrApostrophe, "").includes("`")

/** Whether the character belongs to a formula, which can be unfinished. */
const isInFormula = (text: string, index: number): boolean => {
  let from = 0
  for (const piece of splitMath(text)) {
    const length = "text" in piece ? piece.text.length : piece.rawLength
    if (index < from + length) {
      return !("text" in piece) || /(?<!\\)\$(?![\s\d])[!-#%-~]*$/.test(text.slice(from, index))
    }
    from += length
  }
  return false
}

// Emphasis

/** The delimiter can follow any character except itself and a backslash, since Chinese has no blanks. */
const delimited = (delimiter: string, inner: string): RegExp => {
  const character = `\\${delimiter[0]}`
  const fence = character.repeat(delimiter.length)
  return new RegExp(`(?<![${character}\\\\])${fence}(${inner.replace("-", character)})${fence}$`)
}

const emphasis = "(?!\\s)[^-]+(?<!\\s)"

const delimiters: readonly (readonly [string, RegExp, InlineMark["type"]])[] = [
  ["**", delimited("**", emphasis), "bold"],
  ["*", delimited("*", emphasis), "italic"],
  ["~~", delimited("~~", emphasis), "strike"],
  ["==", delimited("==", emphasis), "highlight"],
  ["`", delimited("`", "[^-]+"), "code"],
]

const emphasisRule: InputRule = (change, text) => {
  for (const [delimiter, pattern, name] of delimiters) {
    const match = text.endsWith(delimiter) && pattern.exec(text)
    if (!match || (name !== "code" && isInOpenCode(text.slice(0, match.index)))) continue
    // In "geht`s" it is an apostrophe.
    const isApostrophe = name === "code" && /[\p{Lu}\p{Ll}]/u.test(text.charAt(match.index - 1))
    if (isApostrophe && /\s/.test(match[1]!)) continue
    // The last word may go on, as in "Autor*innen und Leser*".
    if (isPartOfWords(delimiter, `${text}x`, match.index)) continue
    if (!emphasisBegins(delimiter, text, match.index)) continue
    // Only these signs also stand in formulas, and two asterisks there as an index.
    const isIndex = text[match.index - 1] === "^" || match[1]!.startsWith("}")
    const isTex = /^(?:\*|~~)$/.test(delimiter) || isIndex
    if (isTex && isInFormula(text, match.index)) continue
    const type = editorSchema.marks[name]
    const mark = type.create(name === "highlight" ? { color: currentHighlightColor() } : null)
    const start = match.index + textStart
    const end = start + match[0].length
    change
      .delete(end - delimiter.length, end)
      .delete(start, start + delimiter.length)
      .addMark(start, start + match[1]!.length, mark)
    return true
  }
  return false
}

// Markdown links

interface WrittenLink {
  readonly start: number
  readonly textLength: number
  readonly href: string
}

/** The innermost link that ends at the end of the text. */
const linkAtEnd = (text: string): WrittenLink | null => {
  const linkAt = markdownLinkFinder(text)
  let last: WrittenLink | null = null
  for (let at = 0; at < text.length; at++) {
    if (text[at] !== "[" || /[!\\]/.test(text[at - 1] ?? "")) continue
    const found = linkAt(at)
    if (found && at + found.length === text.length && !isInOpenCode(text.slice(0, at))) {
      last = { start: at + textStart, textLength: found.text.length, href: found.href }
    }
  }
  const href = last && openableHref(last.href)
  return last && href ? { ...last, href } : null
}

/** The text as a link, with its written emphasis and its earlier marks. */
const linkedText = (node: Node, mark: Mark): readonly Node[] => {
  const marks = mark.addToSet(node.marks)
  const read = code.isInSet(node.marks) ? [] : markdownToInline(node.text!, [linkMark])
  // The text has a link to a note or a block, which can't be part of another link, so it stays unchanged.
  if (!read.length || read.some(({ type }) => type !== "text")) return [node.mark(marks)]
  return read.map(part => {
    const { text, marks: own } = editorSchema.nodeFromJSON(part)
    return editorSchema.text(
      text!,
      own.reduce((all, one) => (one.type === link ? all : one.addToSet(all)), marks),
    )
  })
}

/** Makes a link of Markdown. Links to notes in its text are kept. */
const linkRule: InputRule = (change, text) => {
  const found = text.endsWith(")") ? linkAtEnd(text) : null
  if (!found) return false
  const { start, textLength, href } = found
  const mark = link.create({ href })
  const inside = change.doc.firstChild!.cut(start, start + textLength)
  const nodes = inside.children.flatMap(node => (node.isText ? linkedText(node, mark) : [node]))
  change.replaceWith(start, text.length + textStart, nodes)
  return true
}

// Addresses

/** What follows an address that was typed to its end. */
const addressEnds = /[\s，。；！？、]/
/** A link to a note also ends a word. */
const wordEdge = new RegExp(`[\\s${objectCharacter}]`)
const sentenceEnd = /^[.,;:!?…)\]}>"'”’）】」』》]*$/

const addressRule: InputRule = (change, text) => {
  if (!addressEnds.test(text.at(-1) ?? "")) return false
  const end = text.length - 1
  let start = end
  while (start > 0 && !wordEdge.test(text[start - 1]!)) start--
  const word = text.slice(start, end)
  const found = findLinks(word).at(-1)
  if (!found) return false
  const isWeb = linkWindowTarget(found.href) === "_blank"
  const rest = word.slice(found.end)
  if (rest && !(isWeb && sentenceEnd.test(rest))) return false
  const before = text.slice(0, start + found.start)
  if (before.endsWith("](") || isInOpenCode(before)) return false
  const from = before.length + textStart
  const to = from + found.end - found.start
  if (change.doc.rangeHasMark(from, to, link)) return false
  change.addMark(from, to, link.create({ href: found.href }))
  return true
}

/** Links an address that ends at the caret. */
export const linkAddressAtCaret = (change: Transaction, caret = change.selection.from): boolean =>
  !holdsCode(change) && addressRule(change, `${writtenText(change.doc, caret)}\n`)

/** Breaks the line within the block. */
export const breakLine = (view: EditorView, change: Transaction): void => {
  const end = change.selection.from
  const broken = holdsCode(change)
    ? change.insertText("\n")
    : change.replaceSelectionWith(editorSchema.nodes.hardBreak.create())
  view.dispatch(broken.scrollIntoView())
  const linked = view.state.tr
  if (linkAddressAtCaret(linked, end)) dispatchConversion(view, linked)
}

const rules = [emphasisRule, linkRule, addressRule]

const ending = /[*~=`)\s，。；！？、]$/

/** Applies the rules. Null if none does. The next typed letters keep their present look. */
const applyRules = (change: Transaction): Transaction | null => {
  const caret = change.selection.from
  if (!ending.test(change.doc.textBetween(caret - 1, caret))) return null
  const text = writtenText(change.doc, caret)
  const marks = change.selection.$from.marks()
  return rules.some(rule => rule(change, text)) ? change.ensureMarks(marks) : null
}

const convertTyped = (view: EditorView): void => {
  const change = applyRules(view.state.tr)
  if (change) dispatchConversion(view, change)
}

/** Chinese punctuation can come from an input method, as a composition of its own. */
export const composedText = afterComposition(view => {
  if (view.composing || !view.state.selection.empty || isInCode(view.state)) return
  convertTyped(view)
})

export const inputRules = new Plugin({
  props: {
    handleTextInput: (view, _from, _to, _text, typed) => {
      if (view.composing || isInCode(view.state) || !applyRules(typed())) return false
      view.dispatch(typed())
      convertTyped(view)
      return true
    },
    handleDOMEvents: {
      compositionend: (view, event) => {
        if (event.data) composedText.start(view)
        return false
      },
      keydown: view => {
        composedText.settle(view)
        return false
      },
    },
  },
})
