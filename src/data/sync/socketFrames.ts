/** The frames of the sync socket, RSocket's, as far as the page and the server use them. */
export const frameTypes = {
  setUp: 1,
  keepAlive: 3,
  requestStream: 6,
  requestMore: 8,
  cancel: 9,
  payload: 10,
  error: 11,
} as const

export const frameFlags = { metadata: 0x100, respond: 0x80, complete: 0x40, next: 0x20 } as const
