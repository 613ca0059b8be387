/** Types that a browser shows without running anything in them; XML may hold scripts, so no "+xml". */
const harmless = /^(?:application\/pdf|text\/plain|(?:image|audio|video)\/[a-z\d.-]+)$/

/**
 * The type under which a file may open in this origin. A row can claim any type, and a page would
 * run with all rights of the user.
 */
export const openableType = (mime: string): string => {
  const type = mime.split(";", 1)[0]!.trim().toLowerCase()
  return harmless.test(type) ? type : "application/octet-stream"
}

const sampleBytes = 65_536

/** Without being told, browsers take a text for Western European, and show Chinese as rubbish. */
export const withCharset = async (type: string, content: Blob): Promise<string> => {
  if (type !== "text/plain") return type
  try {
    const start = await content.slice(0, sampleBytes).arrayBuffer()
    // The sample may end within a character.
    new TextDecoder("utf-8", { fatal: true }).decode(start, { stream: true })
    return `${type};charset=utf-8`
  } catch {
    return type
  }
}
