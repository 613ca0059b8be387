/** Reads the files of drawings. Those in Markdown can also have a text. */
import lzString from "lz-string"
import { fieldsAsCode } from "./noteFields.ts"
import { baseName, type NoteText, readMarkdownNote } from "./noteText.ts"

/**
 * The optional `%%` line above the heading is part of the match, so the cut in `readDrawingText`
 * leaves no open comment sign at the end of the text.
 */
const dataStart = /^(?:%%\s*\n)?#{1,2} (?:Excalidraw Data|Text Elements|Drawing)\s*$/m
const fenced = /^```(compressed-json|json)[ \t]*\n([\s\S]*?)^```/m
const pictureLine = /^([\da-f]{40}): !?\[\[([^\]\n]{1,500})\]\]/gm

const isMarkdown = (path: string): boolean => /\.md$/i.test(path)

/** Reads only the text, which stands above the drawing's data. */
export const readDrawingText = (path: string, text: string): NoteText => {
  const title = baseName(path).replace(/\.excalidraw(?:\.md)?$/i, "")
  if (!isMarkdown(path)) return { title, aliases: [], tags: [], day: null, body: "" }
  const at = text.search(dataStart)
  // With such a heading, everything from it on is dropped. Without one, only the first fenced
  // block of drawing data is cut out, and text on both sides of it stays.
  const own = at < 0 ? text.replace(fenced, "") : text.slice(0, at)
  const { aliases, tags, fields, body } = readMarkdownNote(path, own)
  // Removes the hints that the drawing plugin adds for its users.
  const written = (fieldsAsCode(fields ?? []) + body)
    .replace(/^```yaml\n(?:excalidraw-\S+: .*\n)+```\n/, "")
    .replace(/^==⚠.*$/gm, "")
    .trim()
  return { title, aliases, tags, day: null, body: written }
}

const sceneInMarkdown = (text: string): string => {
  const [, kind, content = ""] = fenced.exec(text) ?? []
  return kind === "json"
    ? content
    : (lzString.decompressFromBase64(content.replace(/\s/g, "")) ?? "")
}

export const readDrawingNote = (path: string, text: string): NoteText => {
  const note = readDrawingText(path, text)
  // A file that isn't Markdown is the scene as a whole.
  if (!isMarkdown(path)) return { ...note, drawing: { scene: text, pictures: new Map() } }
  // Leads from an id of 40 hex digits to the target between the brackets. If an id occurs twice,
  // the later target wins.
  const pictures = new Map(
    Array.from(text.matchAll(pictureLine), ([, id, target]) => [id!, target!] as const),
  )
  return { ...note, drawing: { scene: sceneInMarkdown(text), pictures } }
}
