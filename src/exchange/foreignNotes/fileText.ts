/** Reads the bytes of a text file, as far as they say themselves how. */

const marks: Readonly<Record<string, string>> = { "255,254": "utf-16le", "254,255": "utf-16be" }

/** The encoding that the first two bytes name. */
export const markedEncoding = (bytes: Uint8Array): string | undefined =>
  marks[bytes.subarray(0, 2).join()]

/** Removes the mark at the start, and what old programs add to the ends of lines. */
export const withPlainLines = (text: string): string =>
  text.replace(/^\uFEFF/, "").replace(/\r\n?/g, "\n")
