/** Looks at a picked file before it is uploaded: a wrong one should be refused at once. */

import { type ImportSourceId, isFolderSource, maxImportBytes } from "#exchange/importSources.ts"
import { AppError } from "#model/errors/appError.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { loadZip } from "./zipFiles.ts"

const sniffedBytes = 65_536

/**
 * The text is searched and not parsed, because a slice usually ends in the middle of a value. A
 * character cut in two at the end doesn't disturb the search.
 */
const checkJson = async (file: Blob): Promise<void> => {
  const text = (await file.slice(0, sniffedBytes).text()).replace(/^\uFEFF/, "").trimStart()
  const isExport = text.startsWith("[") && text.includes('"_id"') && text.includes('"noteContent"')
  if (!isExport) throw new AppError("errors.notQwdExport")
}

const largestManifest = 32 * 1024 ** 2

const checkZip = async (source: "plenk-os" | "flomo", file: Blob): Promise<void> => {
  const wrongFile = () =>
    new AppError(source === "flomo" ? "imports.notFlomoExport" : "imports.notPlenkOsExport")
  // ZIP files begin with the letters PK. This refuses other files before the ZIP library is
  // loaded; an empty file gives undefined twice and is refused too.
  const [first, second] = new Uint8Array(await file.slice(0, 2).arrayBuffer())
  if (first !== 0x50 || second !== 0x4b) throw wrongFile()
  const { BlobReader, TextWriter, ZipReader } = await loadZip()
  const zip = new ZipReader(new BlobReader(file))
  try {
    const entries = await zip.getEntries()
    if (source === "flomo") {
      // Folders that macOS adds to archives don't count: "a/b.HTM" is a page, "__MACOSX/b.html"
      // isn't.
      const isPage = (name: string) => /\.html?$/i.test(name) && !name.includes("__MACOSX/")
      if (!entries.some(entry => !entry.directory && isPage(entry.filename))) throw wrongFile()
      return
    }
    // The manifest may lie in a subfolder: "x/manifest.json" matches, "mymanifest.json" doesn't.
    const manifest = entries.find(({ filename }) => /(?:^|\/)manifest\.json$/.test(filename))
    if (!manifest || manifest.directory) throw wrongFile()
    // Compared before getData, so that an oversized manifest isn't unpacked into memory.
    if (manifest.uncompressedSize > largestManifest) throw wrongFile()
    const content = parseJsonText(await manifest.getData(new TextWriter()))
    if (!isRecord(content) || content.format !== "plenk-os-export") throw wrongFile()
  } catch (error) {
    // The refusals thrown above keep their own message; other failures while reading count as a
    // damaged archive.
    throw error instanceof AppError ? error : new AppError("imports.badZip")
  } finally {
    // A failure to close is ignored, since it would otherwise replace the result or the error
    // above.
    await zip.close().catch(() => {})
  }
}

const precheckImportFile = async (source: ImportSourceId, file: Blob): Promise<void> => {
  if (isFolderSource(source)) return
  await (source === "tamblesorin" ? checkJson(file) : checkZip(source, file))
}

export const checkImportFile = async (source: ImportSourceId, file: Blob): Promise<void> => {
  if (file.size > maxImportBytes) throw new AppError("imports.errorTooLarge")
  await precheckImportFile(source, file)
}
