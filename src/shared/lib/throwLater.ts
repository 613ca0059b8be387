/** Reports the error of one listener as an uncaught one, so that the other listeners still run. */
export const throwLater = (error: unknown): void => {
  if (typeof reportError === "function") reportError(error)
  else
    setTimeout(() => {
      throw error
    }, 0)
}
