/** Decides whether a clipboard with both files and text is meant as files. */

const wordsOf = (html: string): string => {
  if (!html) return ""
  const { body } = new DOMParser().parseFromString(html, "text/html")
  for (const element of body.querySelectorAll("style, script, title")) element.remove()
  return body.textContent.trim()
}

/** Whether a line is only the name or address of a copied file, which some programs add. */
const isNameOf = (line: string, files: readonly File[]): boolean => {
  if (/^(?:https?|file|blob|data):\S+$/i.test(line)) return true
  const name = line.split(/[\\/]/).at(-1)!
  return files.some(file => file.name === name || file.name.startsWith(`${name}.`))
}

/** Whether the files were copied. Office programs add a picture of copied text, which doesn't count. */
export const clipboardHasFiles = (data: DataTransfer): boolean => {
  const files = [...data.files]
  if (!files.length || wordsOf(data.getData("text/html"))) return false
  const lines = data.getData("text/plain").split(/[\r\n]+/)
  return lines.every(line => !line.trim() || isNameOf(line.trim(), files))
}
