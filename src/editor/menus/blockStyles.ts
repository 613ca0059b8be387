/** The styles of text blocks, as every menu offers them. */

import type { CommandId } from "#core/navigation/keys/commandTable.ts"
import { combinationLabelWithReturn } from "#core/navigation/keys/shortcutKeys.ts"
import type { BlockTree } from "#model/blocks/block.ts"
import { contentRefs } from "#model/content/contentText.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import type { TreeOpOf } from "#model/ops/treeOp.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"

interface BlockStyle {
  /** Null for plain text. */
  readonly kind: string | null
  readonly labelKey: MessageKey
  readonly shortcut?: string
  /** What one types at the start of a block to get the style. */
  readonly markdown?: string
  /** The command of a single key on selected blocks. */
  readonly singleKey?: CommandId
}

export const blockStyles: readonly BlockStyle[] = [
  {
    kind: null,
    labelKey: "blockMenu.text",
    shortcut: "Mod+Alt+Digit0",
    singleKey: "styleText",
  },
  {
    kind: "h2",
    labelKey: "blockMenu.heading2",
    shortcut: "Mod+Digit2",
    markdown: "##",
    singleKey: "styleH2",
  },
  {
    kind: "h3",
    labelKey: "blockMenu.heading3",
    shortcut: "Mod+Digit3",
    markdown: "###",
    singleKey: "styleH3",
  },
  {
    kind: "h4",
    labelKey: "blockMenu.heading4",
    shortcut: "Mod+Digit4",
    markdown: "####",
    singleKey: "styleH4",
  },
  { kind: "bullet", labelKey: "blockMenu.bulletList", markdown: "-" },
  { kind: "numbered", labelKey: "blockMenu.numberedList", markdown: "1." },
  { kind: "quote", labelKey: "blockMenu.quote", markdown: ">" },
  { kind: "callout", labelKey: "blockMenu.callout" },
  { kind: "todo", labelKey: "blockMenu.toDo", shortcut: "Mod+Enter", markdown: "[]" },
  { kind: "code", labelKey: "blockMenu.codeBlock", markdown: "```" },
]

export const blockStyleLabel = ({ labelKey }: BlockStyle): string => translate(labelKey)

/** How to get the style without the menu; empty when there is no other way. */
export const blockStyleHint = (
  { shortcut, markdown = "" }: BlockStyle,
  use: "menu" | "toolbar" | "slash",
): string => {
  const keys = shortcut && !hasCoarsePointerOnly() ? combinationLabelWithReturn(shortcut) : ""
  if (use === "menu") return keys || markdown
  return markdown ? markdown + (use === "toolbar" ? " " : "") : keys
}

export const styleBySingleKey = (id: string): BlockStyle | undefined =>
  blockStyles.find(({ singleKey }) => singleKey === id)

/** Code spells its links out, so it is given the titles of what the blocks link to. */
export const setKindAction = (
  tree: BlockTree | null | undefined,
  ids: readonly string[],
  kind: string | null,
): TreeOpOf<"setKind"> => {
  if (kind !== "code" || !tree) return { type: "setKind", ids, kind }
  const { objects } = outlineStore.getState()
  const linked = ids.flatMap(id => contentRefs(tree.blocks.get(id)?.content ?? []).objects)
  const titles = Object.fromEntries(linked.map(id => [id, objects.get(id)?.title ?? ""]))
  return { type: "setKind", ids, kind, titles }
}
