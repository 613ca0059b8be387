/** The styles of text blocks that menus offer. */

import type { CommandId } from "#core/navigation/keys/commandTable.ts"
import { combinationLabelWithReturn } from "#core/navigation/keys/shortcutKeys.ts"
import type { BlockTree } from "#model/blocks/block.ts"
import { type BlockKind, kindCaps, kindHolds, type TextStyle } from "#model/blocks/blockKinds.ts"
import { contentRefs } from "#model/content/contentText.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import type { TreeOpOf } from "#model/ops/treeOp.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"

interface StyleInfo {
  readonly labelKey: MessageKey
  readonly shortcut?: string
  /** The command that gives the style to selected blocks by a single key. */
  readonly singleKey?: CommandId
  /** Further words by which the slash menu finds the style. */
  readonly words: string
}

interface BlockStyle extends StyleInfo {
  /** Null for plain text. */
  readonly kind: TextStyle | null
}

/** In the order in which menus show them. */
const styles: Readonly<Record<TextStyle, StyleInfo>> = {
  h2: {
    labelKey: "blockMenu.heading2",
    shortcut: "Mod+Digit2",
    singleKey: "styleH2",
    words: "h2, h1, heading, title, bt, ejbt, 二级标题, 二級標題",
  },
  h3: {
    labelKey: "blockMenu.heading3",
    shortcut: "Mod+Digit3",
    singleKey: "styleH3",
    words: "h3, heading, title, bt, sjbt, 三级标题, 三級標題",
  },
  h4: {
    labelKey: "blockMenu.heading4",
    shortcut: "Mod+Digit4",
    singleKey: "styleH4",
    words: "h4, heading, title, bt, sijbt, 四级标题, 四級標題",
  },
  bullet: {
    labelKey: "blockMenu.bulletList",
    words: "bullet, list, unordered, ul, xm, xmfh, lb, 列表, 无序, 圆点",
  },
  numbered: {
    labelKey: "blockMenu.numberedList",
    words: "numbered, ordered, list, number, bh, bhlb, 数字, 有序",
  },
  quote: { labelKey: "blockMenu.quote", words: "quote, yy" },
  callout: {
    labelKey: "blockMenu.callout",
    words: "callout, note, tip, admonition, tsk, ts, 提示, 注意",
  },
  todo: { labelKey: "blockMenu.toDo", shortcut: "Mod+Enter", words: "todo, db, check" },
  code: { labelKey: "blockMenu.codeBlock", words: "code, dmk, dm, mermaid, 流程图" },
}

export const blockStyles: readonly BlockStyle[] = [
  {
    kind: null,
    labelKey: "blockMenu.text",
    shortcut: "Mod+Alt+Digit0",
    singleKey: "styleText",
    words: "text, zw, p",
  },
  ...Object.entries(styles).map(([kind, style]) => ({ kind: kind as TextStyle, ...style })),
]

export const blockStyleLabel = ({ labelKey }: BlockStyle): string => translate(labelKey)

/** How to set the style without the menu: by keys or by typing a sign. Empty if there is no other way. */
export const blockStyleHint = (
  { kind, shortcut }: BlockStyle,
  use: "menu" | "toolbar" | "slash",
): string => {
  const { sign = "" } = kindCaps(kind)
  const keys = shortcut && !hasCoarsePointerOnly() ? combinationLabelWithReturn(shortcut) : ""
  if (use === "menu") return keys || sign
  return sign ? sign + (use === "toolbar" ? " " : "") : keys
}

export const styleBySingleKey = (id: string): BlockStyle | undefined =>
  blockStyles.find(({ singleKey }) => singleKey === id)

/** The operation that sets a style. In code, links become text, so it needs the titles of linked notes. */
export const setKindAction = (
  tree: BlockTree | null | undefined,
  ids: readonly string[],
  kind: BlockKind | null,
): TreeOpOf<"setKind"> => {
  if (!kindHolds(kind, "code") || !tree) return { type: "setKind", ids, kind }
  const { objects } = outlineStore.getState()
  const linked = ids.flatMap(id => contentRefs(tree.blocks.get(id)?.content ?? []).objects)
  const titles = Object.fromEntries(linked.map(id => [id, objects.get(id)?.title ?? ""]))
  return { type: "setKind", ids, kind, titles }
}
