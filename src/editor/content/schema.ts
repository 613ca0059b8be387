/**
 * The schema of the editor. A document is one paragraph or one code block, in the format of stored blocks.
 */
import { type AttributeSpec, type MarkSpec, type NodeSpec, Schema } from "prosemirror-model"
import type { BlockProps } from "#model/blocks/block.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import {
  contentMarkupText,
  joinContent,
  textToContent,
  wikiLinkMarkup,
} from "#model/content/contentText.ts"
import type {
  InlineContent,
  InlineMark,
  InlineNode,
  WikiLinkAttrs,
} from "#model/content/inlineContent.ts"
import { isOpenableHref, normalizeLinkInput } from "#model/links/fileLinks.ts"
import { objectClassToken } from "#model/objects/classRegistry.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { domAttributes } from "#shared/lib/domAttributes.ts"
import { highlightCssColor, isTextColor, textColorFromCss } from "./colors.ts"
import {
  blockRefAddress,
  blockRefClass,
  blockRefText,
  copiedBlockRef,
  linkClass,
  linkElementAttributes,
  objectTitleOrMissing,
} from "./linkLooks.ts"

const { wikiLink, wikiLabel, blockRef } = domAttributes

/**
 * The default makes an attribute optional. Without one, ProseMirror refuses to create a node or
 * mark that lacks the attribute.
 */
const unset: AttributeSpec = { default: null }

/** Higher than that of links, since wiki links outside of the editor are `a` elements, too. */
const chipPriority = 60

/**
 * The keys are also the `type` values in stored contents, which `contentToEditorDoc` passes on
 * unchanged. Renaming one would make stored texts unreadable for the editor.
 */
const nodes = {
  doc: { content: "paragraph | codeBlock" },
  paragraph: {
    content: "inline*",
    // ProseMirror knows most other elements that are lines of their own.
    parseDOM: [{ tag: "p, dt, summary" }],
    toDOM: () => ["p", 0],
  },
  codeBlock: {
    content: "text*",
    marks: "",
    code: true,
    defining: true,
    attrs: { language: unset },
    parseDOM: [{ tag: "pre", preserveWhitespace: "full" }],
    toDOM: () => [
      "pre",
      {
        class: "font-mono text-[13px] leading-[1.6] whitespace-pre-wrap break-words",
        spellcheck: "false",
      },
      ["code", 0],
    ],
  },
  text: { group: "inline" },
  hardBreak: {
    group: "inline",
    inline: true,
    selectable: false,
    linebreakReplacement: true,
    // Keeps the line end when ProseMirror reads the document as plain text. With
    // `linebreakReplacement`, ProseMirror also turns breaks into newlines and back when a block
    // becomes code or stops being code.
    leafText: () => "\n",
    parseDOM: [{ tag: "br" }],
    toDOM: () => ["br"],
  },
  wikiLink: {
    group: "inline",
    inline: true,
    atom: true,
    selectable: false,
    attrs: { id: unset, label: unset },
    // A chip has no text inside, so without this it would vanish from copied plain text. The title
    // is looked up at the time of reading.
    leafText: node => wikiLinkMarkup(node.attrs as WikiLinkAttrs, objectTitleOrMissing),
    parseDOM: [
      {
        tag: `[${wikiLink}]`,
        priority: chipPriority,
        getAttrs: element => {
          const id = element.getAttribute(wikiLink)
          // False means that this rule doesn't apply, so an element with an empty id is left to
          // the other rules. An empty label becomes null, the same as none.
          return id ? { id, label: element.getAttribute(wikiLabel) || null } : false
        },
      },
    ],
    // The label wins over the title of the object. Title and class are read from the store only
    // when ProseMirror draws the node, so a later change in the store doesn't redraw the chip by
    // itself.
    toDOM: ({ attrs: { id, label } }) => [
      "span",
      {
        [wikiLink]: id,
        ...(label && { [wikiLabel]: label }),
        "data-class": objectClassToken(outlineStore.getState().objects.get(id)),
        class: "wiki-link",
      },
      label || objectTitleOrMissing(id),
    ],
  },
  blockRef: {
    group: "inline",
    inline: true,
    atom: true,
    selectable: false,
    attrs: { id: unset },
    leafText: ({ attrs }) => copiedBlockRef(attrs.id),
    parseDOM: [
      {
        tag: `[${blockRef}]`,
        priority: chipPriority,
        getAttrs: element => {
          const id = element.getAttribute(blockRef)
          return id ? { id } : false
        },
      },
    ],
    // The address is null for a block that isn't found. ProseMirror leaves out attributes that are
    // null, so the element then has no `href`.
    toDOM: ({ attrs: { id } }) => [
      "a",
      { [blockRef]: id, href: blockRefAddress(id), class: blockRefClass },
      blockRefText(id),
    ],
  },
} satisfies Record<string, NodeSpec>

/** The marks, from the outermost to the innermost. All can be combined, as in stored texts. */
const marks = {
  link: {
    inclusive: false,
    // `extra` keeps all other attributes of a stored link.
    attrs: { href: unset, extra: unset },
    parseDOM: [
      {
        tag: "a[href]",
        getAttrs: element => {
          const { href } = normalizeLinkInput(element.getAttribute("href") ?? "", "markup")
          // Refusing the address drops the link but keeps its text.
          return isOpenableHref(href) ? { href } : false
        },
      },
    ],
    toDOM: ({ attrs: { href } }) => {
      const attributes = linkElementAttributes(href)
      // With an address that can't be opened, the text is shown in a plain `span`. The mark itself
      // stays in the document and is stored again.
      return attributes ? ["a", { ...attributes, class: linkClass }, 0] : ["span", 0]
    },
  },
  bold: {
    parseDOM: [
      { tag: "strong" },
      // Google Docs puts the whole text into a <b> that isn't bold.
      { tag: "b", getAttrs: element => element.style.fontWeight !== "normal" && null },
      {
        style: "font-weight",
        // In these rules null means a match without attributes and false means no match. So "bold"
        // and "600" give bold, while "400" fails the pattern and gives false.
        getAttrs: value => /^(?:bold(?:er)?|[5-9]\d{2})$/.test(value) && null,
      },
      { style: "font-weight=400", clearMark: mark => mark.type.name === "bold" },
    ],
    toDOM: () => ["strong", 0],
  },
  italic: {
    parseDOM: [
      { tag: "em" },
      { tag: "i", getAttrs: element => element.style.fontStyle !== "normal" && null },
      { style: "font-style=italic" },
    ],
    toDOM: () => ["em", 0],
  },
  strike: {
    parseDOM: [
      { tag: "s, del, strike" },
      {
        style: "text-decoration",
        consuming: false,
        // `consuming: false` lets further rules see the same style. With "underline line-through",
        // this rule adds the strike and the rule of `underline` still adds its own mark.
        getAttrs: value => value.includes("line-through") && null,
      },
    ],
    toDOM: () => ["s", 0],
  },
  underline: {
    parseDOM: [
      { tag: "u" },
      {
        style: "text-decoration",
        consuming: false,
        getAttrs: value => value.includes("underline") && null,
      },
    ],
    toDOM: () => ["u", 0],
  },
  code: {
    code: true,
    parseDOM: [{ tag: "code" }],
    toDOM: () => ["code", { class: "inline-code" }, 0],
  },
  highlight: {
    attrs: { color: unset },
    parseDOM: [
      {
        tag: "mark",
        getAttrs: element => ({
          color: element.getAttribute("data-color") || element.style.backgroundColor || null,
        }),
      },
    ],
    toDOM: ({ attrs: { color } }) => [
      "mark",
      {
        class: "note-highlight",
        ...(color && { "data-color": color, style: `--note-hl: ${highlightCssColor(color)}` }),
      },
      0,
    ],
  },
  textColor: {
    attrs: { color: unset },
    parseDOM: [
      {
        tag: "span[data-text-color]",
        getAttrs: element => {
          const color = element.getAttribute("data-text-color")
          // An unknown colour gives false, so the span doesn't become a mark and its text is read
          // without it.
          return isTextColor(color) && { color }
        },
      },
      {
        style: "color",
        getAttrs: value => {
          const color = textColorFromCss(value)
          // A CSS colour that has no match among the text colours gives null, and the text is then
          // read without a colour.
          return color !== null && { color }
        },
      },
    ],
    // A stored colour that isn't known is drawn as a bare `span`, but the mark keeps its value.
    toDOM: ({ attrs: { color } }) => [
      "span",
      isTextColor(color) ? { "data-text-color": color } : {},
      0,
    ],
  },
} satisfies Record<string, MarkSpec>

/**
 * ProseMirror ranks marks by the order of their keys and sorts those of each node by it. Moving a
 * key changes how elements nest and in which order marks are stored after an edit.
 */
export const editorSchema = new Schema({ nodes, marks })

interface EditorDocJson {
  readonly type: "doc"
  readonly content: readonly [
    {
      readonly type: "paragraph" | "codeBlock"
      readonly attrs?: { readonly language: string | null }
      readonly content?: InlineContent
    },
  ]
}

/**
 * Packs what the schema doesn't declare into `extra`, since ProseMirror drops undeclared
 * attributes when it reads JSON. A link with `href` and `title: "kept"` becomes one with `href`
 * and `extra: { title: "kept" }`. A link with nothing but an address is passed on as it is.
 */
const markToEditor = (mark: InlineMark): InlineMark => {
  if (mark.type !== "link") return mark
  const { href, ...extra } = mark.attrs
  return Object.keys(extra).length ? { type: "link", attrs: { href, extra } } : mark
}

/**
 * Undoes `markToEditor`. Spreading an `extra` of null adds nothing, and `href` comes last so that
 * no value in `extra` can replace the address.
 */
const markToContent = (mark: InlineMark): InlineMark => {
  if (mark.type !== "link") return mark
  const { href, extra } = mark.attrs
  return { type: "link", attrs: { ...(extra as object | null), href } }
}

const mapMarks = (node: InlineNode, change: (mark: InlineMark) => InlineMark): InlineNode =>
  node.marks ? { ...node, marks: node.marks.map(change) } : node

/**
 * `kind` decides between a code block and a paragraph. `props` matters only for code, where it
 * names the language.
 */
export const contentToEditorDoc = (
  content: InlineContent,
  kind?: string | null,
  props?: BlockProps,
): EditorDocJson => {
  const isCode = kindHolds(kind, "code")
  // Code is a single text without marks, whatever is stored.
  const nodes = isCode
    ? textToContent(contentMarkupText(content, objectTitleOrMissing))
    : joinContent(content).map(node => mapMarks(node, markToEditor))
  // An empty block gets no `content` key at all, because ProseMirror doesn't allow empty text
  // nodes and reads a lacking key as no content.
  const inside = nodes.length ? { content: nodes } : {}
  // Any value that isn't a string counts as no language.
  const language = typeof props?.lang === "string" ? props.lang : null
  return {
    type: "doc",
    content: [
      isCode
        ? { type: "codeBlock", attrs: { language }, ...inside }
        : { type: "paragraph", ...inside },
    ],
  }
}

/** Reads the JSON of an inline node of the editor. */
export const editorNodeToContent = (json: unknown): InlineNode => {
  const stored = mapMarks(json as InlineNode, markToContent)
  if (stored.type !== "wikiLink") return stored
  // The editor gives every wiki link a label, null if it has none, but stored links leave the key
  // out. So `{ id: "o", label: null }` becomes `{ id: "o" }`, and unedited content stays equal to
  // what was stored.
  const { id, label } = stored.attrs
  return { ...stored, attrs: label && typeof label === "string" ? { id, label } : { id } }
}

/** Reads the JSON of the editor's document. */
export const editorDocToContent = (doc: {
  /**
   * Only the first block is read, as the schema allows no other. An empty one has no `content` in
   * its JSON and gives an empty list. The language of a code block isn't part of the result.
   */
  readonly content?: readonly { readonly content?: readonly unknown[] }[]
}): InlineContent => (doc.content?.[0]?.content ?? []).map(editorNodeToContent)
