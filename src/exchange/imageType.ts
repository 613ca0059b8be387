import { svgMime } from "#model/kinds/svgImages.ts"

const bytesOf = (text: string) => [...text].map(character => character.charCodeAt(0))

/** The bytes by which files of each type are known, with the offset at which they stand. */
const signatures: readonly [
  mime: string,
  ...(readonly [at: number, bytes: readonly number[]])[],
][] = [
  ["image/jpeg", [0, [255, 216, 255]]],
  ["image/png", [0, [137, 80, 78, 71, 13, 10, 26, 10]]],
  ["image/gif", [0, bytesOf("GIF87a")]],
  ["image/gif", [0, bytesOf("GIF89a")]],
  ["image/webp", [0, bytesOf("RIFF")], [8, bytesOf("WEBP")]],
  ["image/avif", [4, bytesOf("ftypavif")]],
  ["image/avif", [4, bytesOf("ftypavis")]],
]

/** Vector graphics are texts, which can begin with blanks or remarks. */
const isMarkup = (start: Uint8Array): boolean =>
  /^(?:ï»¿)?\s*<(?:svg|\?xml|!)/i.test(String.fromCharCode(...start.subarray(0, 16)))

/** The image type that the first 16 bytes show, or null. A file's name can be wrong about it. */
export const sniffImageMime = (start: Uint8Array): string | null =>
  signatures.find(([, ...parts]) =>
    parts.every(([at, bytes]) => bytes.every((byte, index) => start[at + index] === byte)),
  )?.[0] ?? (isMarkup(start) ? svgMime : null)

export const imageMimeOf = async (file: Blob): Promise<string | null> =>
  sniffImageMime(new Uint8Array(await file.slice(0, 16).arrayBuffer()))
