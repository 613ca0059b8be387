/** Markdown and addresses become what they stand for as soon as they are written to their end. */
import type { Mark, Node } from "prosemirror-model"
import { Plugin, type Transaction } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { emphasisBegins } from "#exchange/markdown/emphasis.ts"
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

/** Keeps a reader of Markdown from finding links. */
const linkMark: InlineMark = { type: "link", attrs: { href: "" } }

/** Adds to a change that has typed text; the text ends at the caret. False when it doesn't apply. */
type InputRule = (change: Transaction, text: string) => boolean

/** The text before the caret. Nothing in inline code or in a link to an object is markup. */
export const writtenText = (doc: Node, caret: number): string => {
  let text = ""
  doc.firstChild!.forEach(node => {
    const isText = node.isText && !code.isInSet(node.marks)
    text += isText ? node.text : objectCharacter.repeat(node.nodeSize)
  })
  return text.slice(0, caret - textStart)
}

/** Whoever writes code between backticks wants every character of it. */
export const isInOpenCode = (text: string): boolean => text.split("`").length % 2 === 0

/** The sign at the index belongs to a formula, be it written to its end or not. */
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

/** The delimiter may follow any character but its own and a backslash: Chinese has no blanks. */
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
    if (!emphasisBegins(delimiter, text, match.index)) continue
    // Of the delimiters, formulas have only these, and two asterisks as an index.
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

/** The innermost link that ends with the text. */
const linkAtEnd = (text: string): WrittenLink | null => {
  const linkAt = markdownLinkFinder(text)
  let last: WrittenLink | null = null
  let backticks = 0
  for (let at = 0; at < text.length; at++) {
    if (text[at] === "`") backticks++
    if (text[at] !== "[" || backticks % 2 || /[!\\]/.test(text[at - 1] ?? "")) continue
    const found = linkAt(at)
    if (found && at + found.length === text.length) {
      last = { start: at + textStart, textLength: found.text.length, href: found.href }
    }
  }
  const href = last && openableHref(last.href)
  return last && href ? { ...last, href } : null
}

/** The text with the emphasis that is written in it, beside the marks that it has already. */
const linkedText = (node: Node, mark: Mark): readonly Node[] => {
  const marks = mark.addToSet(node.marks)
  const read = code.isInSet(node.marks) ? [] : markdownToInline(node.text!, [linkMark])
  // A link to an object or a block can't be part of another link, so it stays as it was written.
  if (!read.length || read.some(({ type }) => type !== "text")) return [node.mark(marks)]
  return read.map(part => {
    const { text, marks: own } = editorSchema.nodeFromJSON(part)
    return editorSchema.text(
      text!,
      own.reduce((all, one) => (one.type === link ? all : one.addToSet(all)), marks),
    )
  })
}

/** Links to objects inside of the text stay what they are. */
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

const addressEnds = /[\s，。；！？、]/
/** A line break or a link to an object ends a word too. */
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

/** For a line that ends behind an address: the change that ends it links the address too. */
export const linkAddressAtCaret = (change: Transaction): Transaction => {
  const { doc, selection } = change
  if (!holdsCode(change)) addressRule(change, `${writtenText(doc, selection.from)}\n`)
  return change
}

/** Within the block. */
export const breakLine = (change: Transaction): Transaction =>
  (holdsCode(change)
    ? change.insertText("\n")
    : linkAddressAtCaret(change).replaceSelectionWith(editorSchema.nodes.hardBreak.create())
  ).scrollIntoView()

const rules = [emphasisRule, linkRule, addressRule]

const ending = /[*~=`)\s，。；！？、]$/

/** The change itself when a rule added to it. What is typed next looks as it would have before. */
const applyRules = (change: Transaction): Transaction | null => {
  const caret = change.selection.from
  if (!ending.test(change.doc.textBetween(caret - 1, caret))) return null
  const text = writtenText(change.doc, caret)
  const marks = change.selection.$from.marks()
  return rules.some(rule => rule(change, text)) ? change.ensureMarks(marks) : null
}

/** Whoever meant the text as it was typed gets it back by an undo. */
const convertTyped = (view: EditorView): void => {
  const change = applyRules(view.state.tr)
  if (!change) return
  const caret = view.state.selection.from - textStart
  historyGroup(() => {
    view.dispatch(change)
    setUndoCaret(caret)
  })
}

/** Chinese punctuation may come from an input method, and then as a composition of its own. */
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
