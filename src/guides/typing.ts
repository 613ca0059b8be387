/** Guides leave those alone who are writing. */

let lastTypedAt = Number.NEGATIVE_INFINITY

export const watchTyping = (): void => {
  const note = () => {
    lastTypedAt = Date.now()
  }
  addEventListener("beforeinput", note, true)
}

export const hasTypedSince = (time: number): boolean => lastTypedAt >= time
