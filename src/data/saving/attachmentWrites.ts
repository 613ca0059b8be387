/** Files that are being put into notes: their blocks are still to come. */
interface AttachmentWrites {
  readonly writing: () => boolean
  /** Resolves when those that run have ended. */
  readonly settle: () => Promise<unknown>
}

let current: AttachmentWrites | null = null

export const setAttachmentWrites = (writes: AttachmentWrites): void => {
  current = writes
}

export const attachmentWrites = (): AttachmentWrites => {
  if (!current) throw new Error("setAttachmentWrites has not been called")
  return current
}
