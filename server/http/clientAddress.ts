import type { IncomingMessage } from "node:http"

const thisMachine = /^(?:::1|(?:::ffff:)?127\.)/

/**
 * Where a request comes from. All that a proxy on this machine passes on come from here; it puts the
 * sender's address behind those that the sender may have made up.
 */
export const addressOf = ({ socket, headers }: IncomingMessage): string => {
  const address = socket.remoteAddress ?? ""
  if (!thisMachine.test(address)) return address
  return (
    String(headers["x-forwarded-for"] ?? "")
      .split(",")
      .at(-1)!
      .trim() || address
  )
}
