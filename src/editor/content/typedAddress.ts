import { findLinks } from "#exchange/markdown/textScanners.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { isOpenableHref, normalizeEditedLink } from "#model/links/fileLinks.ts"

interface TypedAddress {
  /** Empty when nothing was typed. */
  readonly href: string
  /** Why it can't be a link. */
  readonly error: MessageKey | null
}

/** Reads the address field of a link, which showed the previous address at first. */
export const readTypedAddress = (text: string, previous?: string | null): TypedAddress => {
  const { href, error } = normalizeEditedLink(text, previous)
  const isUsable: boolean = href === previous || isOpenableHref(href)
  if (!href || error || isUsable) return { href, error }
  const [link] = findLinks(href, true)
  return link?.start === 0 && link.end === href.length
    ? { href: link.href, error }
    : { href, error: "formatToolbar.badAddress" }
}
