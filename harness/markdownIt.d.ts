/** Types for the parts of the package that `otherMarkdown.ts` uses, as it has none of its own. */
declare module "markdown-it" {
  export interface Token {
    readonly type: string
    readonly markup: string
    readonly info: string
    readonly content: string
    readonly children: readonly Token[] | null
    attrGet(name: string): string | null
  }
  export default class MarkdownIt {
    constructor(options: { readonly html: boolean })
    parse(text: string, surroundings: object): Token[]
  }
}
