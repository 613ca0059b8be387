/** Links as only other programs write them: in angle brackets, or with their addresses below the text. */
import { changeTextLines } from "#exchange/markdown/quotedLines.ts"

/** `[1]: https://example.org "Title"`, a line of its own. Footnotes and remarks look alike. */
const addressLine =
  /^ {0,3}\[(?!\^)([^[\]\n]{1,300})\]:[ \t]*<?((?=[^\s<>]*[./])[^\s<>]{1,2000})>?(?:[ \t]+(?:"[^"]*"|'[^']*'|\([^()]*\)))?[ \t]*$/

/** In code, both stand for themselves. */
const codeOrLink =
  /(`+)(?!`).{1,2000}?(?<!`)\1(?!`)|<(https?:\/\/[^\s<>]{1,2000})>|(?<![\\[\]])\[([^[\]\n]{1,300})\](?:\[([^[\]\n]{0,300})\])?(?![([:])/g

/** As programs compare them. */
const keyOf = (name: string): string => name.trim().replace(/\s+/g, " ").toLowerCase()

/** Writes such links as all others are written. */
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
