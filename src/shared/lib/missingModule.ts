/** What browsers and bundlers say when a module's file is gone, as after an update of the server. */
const messages = [
  "Failed to fetch dynamically imported module",
  "Importing a module script failed",
  "error loading dynamically imported module",
  "Unable to preload CSS",
]

export const isChunkLoadError = (error: unknown): boolean =>
  error instanceof Error &&
  (error.name === "ChunkLoadError" || messages.some(message => error.message.includes(message)))
