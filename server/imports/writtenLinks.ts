/**
 * Rewrites forms of links that only other programs use: `<https://…>`, and links whose addresses stand in
 * lines of their own.
 */
import { changeTextLines } from "#exchange/markdown/quotedLines.ts"

/**
 * An address in a line of its own: `[1]: https://example.org "Title"`. Footnotes and remarks look similar.
 */
const addressLine =
  /^ {0,3}\[(?!\^)([^[\]\n]{1,300})\]:[ \t]*<?((?=[^\s<>]*[./])[^\s<>]{1,2000})>?(?:[ \t]+(?:"[^"]*"|'[^']*'|\([^()]*\)))?[ \t]*$/

/** Code, which must stay as it is, or one of these links. */
const codeOrLink =
  /(`+)(?!`).{1,2000}?(?<!`)\1(?!`)|<(https?:\/\/[^\s<>]{1,2000})>|(?<![\\[\]])\[([^[\]\n]{1,300})\](?:\[([^[\]\n]{0,300})\])?(?![([:])/g

/** Names of addresses are compared without regard to capitals and blanks. */
const keyOf = (name: string): string => name.trim().replace(/\s+/g, " ").toLowerCase()

/** Rewrites all such links as `[text](address)` and removes the lines with their addresses. */
export const withUsualLinks = (body: string): string => {
  const addresses = new Map<string, string>()
  changeTextLines(body, line => {
    const [, name, address] = addressLine.exec(line) ?? []
    if (name && !addresses.has(keyOf(name))) addresses.set(keyOf(name), address!)
    return []
  })
  if (addresses.size === 0 && !body.includes("<http")) return body
  const used = new Set<string>()
  const linked = changeTextLines(body, line => {
    if (addressLine.test(line)) return [line]
    const usual = line.replace(codeOrLink, (whole, code, bare, text?: string, name?: string) => {
      if (bare) return `[${bare.replace(/[\\*_~=`[\]#]/g, "\\$&")}](<${bare}>)`
      const key = keyOf(name || text || "")
      const address = addresses.get(key)
      if (code || address === undefined) return whole
      used.add(key)
      return `[${text}](<${address}>)`
    })
    return [usual]
  })
  return changeTextLines(linked, line => {
    const [, name = "", address] = addressLine.exec(line) ?? []
    return used.has(keyOf(name)) && addresses.get(keyOf(name)) === address ? [] : [line]
  })
}
