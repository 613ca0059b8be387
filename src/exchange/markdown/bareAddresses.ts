/**
 * Finds addresses without a scheme, such as example.com. This needs a list of all top-level domains, which
 * is loaded when editing begins; until then such addresses stay plain text.
 */
import type { find } from "linkifyjs"

export let findBareAddresses: typeof find = () => []

export const loadBareAddresses = async (): Promise<void> => {
  const linkify = await import("linkifyjs")
  findBareAddresses = linkify.find
}
