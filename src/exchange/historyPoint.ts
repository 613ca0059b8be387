/** A time to which a note can be restored, as the server lists it. */
export interface HistoryPoint {
  /** Sent back to the server unchanged. */
  readonly at: string
  /** `import`, `merge` or `restore`; everything else is an ordinary edit. */
  readonly kind: string
  /** The number of changed blocks. */
  readonly blocks: number
  /** Whether the title or properties have changed. */
  readonly object: boolean
}
