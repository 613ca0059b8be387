import { isIP } from "node:net"

/**
 * Whether the server goes by this name. Any site can point a name of its own to this machine, and its
 * pages would then count as the server's own; an address or `localhost` can't be pointed elsewhere.
 */
export const isOwnHost = (header: string | undefined, names: readonly string[]): boolean => {
  const base = `http://${header}`
  if (!header || !URL.canParse(base)) return false
  const { hostname } = new URL(base)
  return (
    isIP(hostname.replace(/^\[|\]$/g, "")) !== 0 ||
    hostname === "localhost" ||
    hostname.endsWith(".localhost") ||
    names.some(name => name.toLowerCase() === hostname)
  )
}
