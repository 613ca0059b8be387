/** The rich text of a block: a list of inline nodes, stored as JSON. The editor conforms to it. */
export type InlineContent = readonly InlineNode[]

export type InlineNode = TextNode | HardBreakNode | WikiLinkNode | BlockRefNode

export interface TextNode {
  readonly type: "text"
  /** Never empty. */
  readonly text: string
  readonly marks?: readonly InlineMark[]
}

interface HardBreakNode {
  readonly type: "hardBreak"
  readonly marks?: readonly InlineMark[]
}

export interface WikiLinkNode {
  readonly type: "wikiLink"
  readonly attrs: WikiLinkAttrs
  readonly marks?: readonly InlineMark[]
}

export interface WikiLinkAttrs {
  /** Empty for a link read from foreign text whose object is not known yet; never stored so. */
  readonly id: string
  /** Shown instead of the object's title. */
  readonly label?: string
  /** The written title of an unresolved link. */
  readonly title?: string
  /** How an unresolved tag was written: `#word` or `#[[title]]`. */
  readonly tag?: "bare" | "explicit"
}

export interface BlockRefNode {
  readonly type: "blockRef"
  readonly attrs: { readonly id: string }
  readonly marks?: readonly InlineMark[]
}

/** The order of a node's marks carries no meaning. */
export type InlineMark =
  | { readonly type: "bold" | "italic" | "strike" | "underline" | "code" }
  | { readonly type: "link"; readonly attrs: { readonly href: string } & Record<string, unknown> }
  | { readonly type: "highlight"; readonly attrs?: { readonly color?: string | null } }
  | { readonly type: "textColor"; readonly attrs: { readonly color: string } }

export type LinkTarget =
  | { readonly type: "url"; readonly href: string }
  | { readonly type: "object"; readonly id: string }
  | { readonly type: "block"; readonly id: string }
