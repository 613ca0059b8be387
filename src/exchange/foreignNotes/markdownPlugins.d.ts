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
