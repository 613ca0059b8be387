/**
 * Reads Markdown like other programs. Returns a line for each of their lines, with the formatting
 * that they recognise.
 */
import MarkdownIt, { type Token } from "markdown-it"

const parser = new MarkdownIt({ html: true })

const textOf = ({ children }: Token): string => {
  const hrefs: string[] = []
  return (children ?? [])
    .map(token => {
      const { type, content, markup } = token
      if (type === "text" || type === "text_special") return content
      if (type === "code_inline") return `\`${content}\``
      if (/^(?:hard|soft)break$/.test(type)) return "⏎"
      if (type === "image") return `![${content}](${token.attrGet("src")})`
      if (type === "link_open") hrefs.push(token.attrGet("href")!)
      if (type === "link_open") return "["
      return type === "link_close" ? `](${hrefs.pop()})` : markup || `<${type}>`
    })
    .join("")
}

export const linesElsewhere = (markdown: string): string[] => {
  const lines: string[] = []
  let depth = 0
  let prefix = ""
  /** Whether the next text belongs to the last line. */
  let goesOn = false
  const add = (text: string) => {
    if (goesOn) lines.push(`${lines.pop()} ${prefix}${text}`.trimEnd())
    else lines.push("  ".repeat(depth) + prefix + text)
    goesOn = false
  }
  for (const token of parser.parse(markdown, {})) {
    const { type, markup, info, content } = token
    if (type === "list_item_open") {
      goesOn = false
      add(info ? `${info}.` : "-")
      depth++
      goesOn = true
    } else if (type === "list_item_close") {
      depth--
      goesOn = false
    } else if (type === "blockquote_open") prefix = "> "
    else if (type === "heading_open") prefix += `${markup} `
    else if (type === "tr_open") add("|")
    else if (type === "td_open" || type === "th_open") goesOn = true
    else if (type === "td_close" || type === "th_close") lines.push(`${lines.pop()} |`)
    else if (type === "inline") add(textOf(token))
    else if (type === "hr") add("---")
    else if (type === "fence" || type === "code_block" || type === "html_block") {
      add(`<${type} ${info}>${content.trimEnd().replaceAll("\n", "⏎")}`)
    }
    if (type === "blockquote_close" || type === "heading_close") prefix = ""
  }
  return lines
}

const isElsewhere = (address: string): boolean => !/^(?:\w+:|#)/.test(address)

/**
 * The texts of all paragraphs, cells and code blocks, without their formatting. Only links to other files
 * keep their addresses. Null if the file has HTML, of which other programs make many things.
 */
export const textsElsewhere = (markdown: string): string[] | null => {
  const tokens = parser.parse(markdown, {})
  const all = tokens.flatMap(token => [token, ...(token.children ?? [])])
  if (all.some(({ type }) => type.startsWith("html_"))) return null
  const plain = ({ children }: Token): string => {
    let address: string | null = null
    return (children ?? [])
      .map(token => {
        const { type, content } = token
        if (type === "link_open") address = token.attrGet("href")
        if (type === "link_open") return isElsewhere(address!) ? "[" : ""
        if (type === "link_close") {
          const end = isElsewhere(address!) ? `](${address})` : ""
          address = null
          return end
        }
        // Pictures stand in lines of their own.
        if (type === "image") return address === null ? "" : content
        return /^(?:hard|soft)break$/.test(type) ? "\n" : content
      })
      .join("")
  }
  return tokens.flatMap(token => {
    if (token.type === "inline") return plain(token).replace(/^\[!\w+\]/, "")
    return token.type === "fence" || token.type === "code_block" ? token.content : []
  })
}
