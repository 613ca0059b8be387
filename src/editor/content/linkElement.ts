import { isFileLink, isOpenableHref, linkWindowTarget } from "#model/links/fileLinks.ts"
import { domAttributes } from "#shared/lib/domAttributes.ts"

export const linkClass =
  "text-primary underline decoration-1 decoration-current/35 underline-offset-4 hover:decoration-current"

export const blockRefClass =
  "block-ref cursor-pointer border-b border-dashed border-muted-foreground/60 hover:bg-accent"

/**
 * The attributes of an anchor to an address outside the notes; null when it must not be one. The page
 * opens such anchors by itself.
 */
export const linkElementAttributes = (href: unknown): Record<string, string> | null =>
  isOpenableHref(href)
    ? {
        href,
        target: linkWindowTarget(href),
        rel: "noopener noreferrer",
        [domAttributes.externalLink]: "",
        ...(isFileLink(href) && { "data-file-link": "" }),
        draggable: "false",
      }
    : null
