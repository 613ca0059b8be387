import type { IncomingMessage } from "node:http"

/** The languages that the browser asks for, the dearest first. */
export const languagesOf = ({ headers }: IncomingMessage): string[] =>
  (headers["accept-language"] ?? "").split(",").map(tag => tag.split(";")[0]!.trim())
