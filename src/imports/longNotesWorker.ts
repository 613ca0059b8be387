/** The worker that looks for notes with too many lines. The page must not import this file. */
import { markedEncoding, withPlainLines } from "#exchange/foreignNotes/fileText.ts"
import { isFileTooLong } from "#exchange/foreignNotes/folderNotes.ts"
import type { LongNotesReply, LongNotesRequest } from "./longNotes.ts"

/** Old encodings needn't be guessed for this: what begins a line is the same in all of them. */
const readText = async (file: File): Promise<string> => {
  const bytes = new Uint8Array(await file.arrayBuffer())
  return withPlainLines(new TextDecoder(markedEncoding(bytes)).decode(bytes))
}

const tell = (reply: LongNotesReply) => postMessage(reply)

addEventListener("message", async ({ data }: MessageEvent<LongNotesRequest>) => {
  const { source, files } = data
  for (const [index, { path, file }] of files.entries()) {
    try {
      if (isFileTooLong(source, path, await readText(file))) tell(index)
    } catch (error) {
      // The upload reads the file again, and then says what is wrong with it.
      console.warn("[import] can't be read", path, error)
    }
  }
  tell(null)
})
