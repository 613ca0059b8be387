/** Time stamps in the text ask the player above them to jump. */
import { createStateStore } from "#model/store/stateStore.ts"

export interface SeekRequest {
  /** The block of the video. */
  readonly blockId: string
  readonly pane: string
  readonly seconds: number
  /** Tells two jumps to the same time apart. */
  readonly nonce: number
}

export const seekStore = createStateStore<{ readonly request: SeekRequest | null }>({
  request: null,
})

export const requestSeek = (blockId: string, pane: string, seconds: number): void =>
  seekStore.setState(({ request }) => ({
    request: { blockId, pane, seconds, nonce: (request?.nonce ?? 0) + 1 },
  }))
