/**
 * Whether `text` continues `written`, which was made here from `base`: it must contain the new
 * words together with the letter before or after them.
 */
export const continuesText = (text: string, written: string, base: string): boolean => {
  // Line breaks stand for the ends of the line, so that there is a letter on both sides.
  const [now, own, old] = [text, written, base].map(line => `\n${line}\n`) as [
    string,
    string,
    string,
  ]
  let start = 0
  while (start < old.length - 1 && own[start] === old[start]) start++
  let end = own.length
  for (let at = old.length; end > start && at > start && own[end - 1] === old[at - 1]; at--) end--
  const hasWords = start < end
  return (
    hasWords && (now.includes(own.slice(start - 1, end)) || now.includes(own.slice(start, end + 1)))
  )
}
