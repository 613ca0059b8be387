import type { BlockProps, BlockSpec } from "../blocks/block.ts"
import { textToContent } from "../content/contentText.ts"

/** In the order of the menu, each with the words that mean it in a Markdown quote ("> [!hint]"). */
const calloutWords = {
  note: ["note", "info", "abstract", "summary", "todo"],
  tip: ["tip", "hint", "success", "check", "done"],
  important: ["important", "pinned", "question", "help", "faq"],
  warning: ["warning", "caution", "attention", "danger", "error", "failure", "bug"],
  example: ["example"],
} as const

export type CalloutType = keyof typeof calloutWords

export const calloutTypes = Object.keys(calloutWords) as readonly CalloutType[]

export const isCalloutType = (name: unknown): name is CalloutType =>
  calloutTypes.includes(name as CalloutType)

export const calloutAliases: ReadonlyMap<string, CalloutType> = new Map(
  calloutTypes.flatMap(type => calloutWords[type].map(word => [word, type] as const)),
)

export const calloutOf = (props: BlockProps | undefined): CalloutType =>
  isCalloutType(props?.callout) ? props.callout : "note"

/** The tabs show one at a time, so the block that holds them stays collapsed. */
export const tabsSpec = (names: readonly string[]): BlockSpec => ({
  kind: "tabs",
  content: [],
  collapsed: true,
  children: names.map(name => ({
    kind: "tab",
    content: textToContent(name),
    children: [{ content: [] }],
  })),
})
