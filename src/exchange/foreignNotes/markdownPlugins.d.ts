/** Types for packages that have none of their own. */
declare module "markdown-it-footnote" {
  import type { PluginSimple } from "markdown-it"

  const footnotes: PluginSimple
  export default footnotes
}

declare module "markdown-it-mark" {
  import type { PluginSimple } from "markdown-it"

  const highlights: PluginSimple
  export default highlights
}

declare module "markdown-it/lib/rules_block/html_block.mjs" {
  import type { ParserBlock } from "markdown-it"

  // The type is whatever a ruler's push accepts as its second argument, so the rule can be
  // registered without a cast and follows markdown-it's own signature.
  const htmlBlock: Parameters<ParserBlock["ruler"]["push"]>[1]
  export default htmlBlock
}
