const bytesOf = (text: string) => [...text].map(character => character.charCodeAt(0))

/** What the files of a type begin with: bytes by their place. */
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

/** The type of an image by its first 16 bytes, whatever its name or its sender say; else null. */
export const sniffImageMime = (start: Uint8Array): string | null =>
  signatures.find(([, ...parts]) =>
    parts.every(([at, bytes]) => bytes.every((byte, index) => start[at + index] === byte)),
  )?.[0] ?? null

export const imageMimeOf = async (file: Blob): Promise<string | null> =>
  sniffImageMime(new Uint8Array(await file.slice(0, 16).arrayBuffer()))
