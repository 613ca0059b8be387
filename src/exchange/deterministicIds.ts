/**
 * Ids that all devices compute alike without asking each other: version-5 UUIDs of a list of names. The
 * digest is computed here because the browser's own is asynchronous, and a daily note needs its id at
 * once.
 */

const rotateLeft = (value: number, bits: number) => (value << bits) | (value >>> (32 - bits))

export const sha1Digest = (bytes: Uint8Array): Uint8Array => {
  // SHA-1 pads a message with one set bit, zeros up to a whole block, and the length in bits.
  const padded = new Uint8Array((((bytes.length + 8) >> 6) + 1) << 6)
  padded.set(bytes)
  padded[bytes.length] = 0x80
  const view = new DataView(padded.buffer)
  view.setUint32(padded.length - 8, Math.floor(bytes.length / 0x20000000))
  view.setUint32(padded.length - 4, bytes.length << 3)

  const hash = new Int32Array([0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0])
  const words = new Int32Array(80)
  for (let offset = 0; offset < padded.length; offset += 64) {
    for (let i = 0; i < 80; i++) {
      words[i] =
        i < 16
          ? view.getInt32(offset + i * 4)
          : rotateLeft(words[i - 3]! ^ words[i - 8]! ^ words[i - 14]! ^ words[i - 16]!, 1)
    }
    let [a, b, c, d, e] = hash as unknown as [number, number, number, number, number]
    for (let i = 0; i < 80; i++) {
      const [mixed, constant] =
        i < 20
          ? [(b & c) | (~b & d), 0x5a827999]
          : i < 40
            ? [b ^ c ^ d, 0x6ed9eba1]
            : i < 60
              ? [(b & c) | (b & d) | (c & d), 0x8f1bbcdc]
              : [b ^ c ^ d, 0xca62c1d6]
      const next = (rotateLeft(a, 5) + mixed + e + constant + words[i]!) | 0
      e = d
      d = c
      c = rotateLeft(b, 30)
      b = a
      a = next
    }
    for (const [i, value] of [a, b, c, d, e].entries()) hash[i] = hash[i]! + value
  }

  const digest = new Uint8Array(20)
  const out = new DataView(digest.buffer)
  for (const [i, value] of hash.entries()) out.setInt32(i * 4, value)
  return digest
}

export const deterministicId = (name: string, namespace: string): string => {
  const space = namespace.replaceAll("-", "").match(/../g) ?? []
  const text = new TextEncoder().encode(name)
  const digest = sha1Digest(
    new Uint8Array([...space.map(pair => Number.parseInt(pair, 16)), ...text]),
  )
  digest[6] = (digest[6]! & 0x0f) | 0x50
  digest[8] = (digest[8]! & 0x3f) | 0x80
  const hex = Array.from(digest.subarray(0, 16), byte => byte.toString(16).padStart(2, "0")).join(
    "",
  )
  return [
    hex.slice(0, 8),
    hex.slice(8, 12),
    hex.slice(12, 16),
    hex.slice(16, 20),
    hex.slice(20),
  ].join("-")
}

const rowNamespace = "dde91762-8c23-404a-9965-6aad4aa7b1f3"
const articleNamespace = "7c1f3a52-9d4e-4b8a-a6f0-2e5d81c4b937"

const importNamespace = "5b0c7a52-3e0f-4f0e-9a86-6a4b1d1d7f0e"

const idOf = (parts: readonly string[], namespace = rowNamespace) =>
  deterministicId(JSON.stringify(parts), namespace)

interface BlockIdContext {
  readonly objectId: string
  readonly part: string
  /** The source of the note's body: `copy`, `blank`, a template's id, `official:…` or `skeleton:…`. */
  readonly templateLabel: string
  readonly salt: string
}

/** `indexPath` lists the block's position on each level from the top down, as in `0.2`. */
export const blockIdFor = (context: BlockIdContext, indexPath: string) =>
  idOf(["block", context.objectId, context.part, context.templateLabel, context.salt, indexPath])

/** Gives each block spec the id that belongs to its place in the tree. */
export const assignTemplateIds = <Spec extends { readonly children?: readonly Spec[] | undefined }>(
  context: BlockIdContext,
  specs: readonly Spec[],
  above = "",
): (Spec & { id: string })[] =>
  specs.map((spec, index) => {
    const path = `${above}${index}`
    return {
      ...spec,
      id: blockIdFor(context, path),
      ...(spec.children && { children: assignTemplateIds(context, spec.children, `${path}.`) }),
    }
  })

export const dailyNoteIdIn = (spaceId: string, date: string) => idOf(["daily", spaceId, date])

/** An id that is the same in each import of the same thing, so that a second import adds nothing twice. */
export const importedId = (spaceId: string, ...parts: readonly string[]): string =>
  idOf([spaceId, ...parts], importNamespace)

/** The id of a note or line in a space where it can't have its first one, because somebody else has that. */
export const ownIdIn = (spaceId: string, id: string) => importedId(spaceId, "library", id)

export const articleIdFor = (spaceId: string, articleId: string) =>
  idOf(["zevrin", spaceId, "article", articleId], articleNamespace)

export const collapseRowIdFor = (userId: string, blockId: string) =>
  idOf(["collapsed", userId, blockId])

/**
 * The id of one completion of a repeating task. `n` counts the earlier ones of the same day. The
 * space's id is part of it: otherwise somebody who knows the task's id from a copied link could
 * compute this id and use it first.
 */
export const taskLogIdFor = (spaceId: string, taskId: string, day: string, n: number) =>
  idOf(["taskLog", spaceId, taskId, day, String(n)])
