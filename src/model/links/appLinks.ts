import { uuidPattern } from "#shared/lib/uuidPattern.ts"

/** The address of a note, or of a block in it, that opens the application from everywhere. */
export const appLink = (objectId: string, blockId?: string | null): string =>
  `morvi-os://o/${objectId}${blockId ? `/b/${blockId}` : ""}`

const blockLink = new RegExp(`^morvi-os://o/(${uuidPattern})/b/(${uuidPattern})$`, "i")

/** The note and block to which such an address leads. */
export const readAppLink = (href: string) => {
  const [, objectId, blockId] = blockLink.exec(href) ?? []
  return objectId && blockId ? { objectId, blockId } : null
}
