/**
 * Finds addresses that are written without a scheme, such as example.com. That takes a list of all
 * domains there are, which loads when editing begins; until then such an address stays text.
 */
import type { find } from "linkifyjs"

export let findBareAddresses: typeof find = () => []

export const loadBareAddresses = async (): Promise<void> => {
  const linkify = await import("linkifyjs")
  findBareAddresses = linkify.find
}
