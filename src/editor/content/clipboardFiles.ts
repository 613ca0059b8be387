/** Which of a clipboard with files and text was copied. */

const wordsOf = (html: string): string => {
  if (!html) return ""
  const { body } = new DOMParser().parseFromString(html, "text/html")
  for (const element of body.querySelectorAll("style, script, title")) element.remove()
  return body.textContent.trim()
}

/** File managers put the names beside the files, and some browsers the address beside a picture. */
const isNameOf = (line: string, files: readonly File[]): boolean => {
  if (/^(?:https?|file|blob|data):\S+$/i.test(line)) return true
  const name = line.split(/[\\/]/).at(-1)!
  return files.some(file => file.name === name || file.name.startsWith(`${name}.`))
}

/**
 * False where the files only repeat what the text says: office programs put a picture of the words or the
 * cells beside them.
 */
export const clipboardHasFiles = (data: DataTransfer): boolean => {
  const files = [...data.files]
  if (!files.length || wordsOf(data.getData("text/html"))) return false
  const lines = data.getData("text/plain").split(/[\r\n]+/)
  return lines.every(line => !line.trim() || isNameOf(line.trim(), files))
}
