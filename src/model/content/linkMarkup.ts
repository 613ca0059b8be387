import { contentToText, linkLabel, type TitleOf } from "./contentText.ts"
import type { InlineContent, WikiLinkAttrs } from "./inlineContent.ts"

/** A bare tag ends before one of these. */
const tagStop = /[\s#[\](){}<>,，。！？；：、.…"“”'‘’!?;:=*~`|\\]/

/** After one of these a "#" belongs to the word before it and begins no tag. */
const tagGlue = /[A-Za-z0-9/#&_]/

export const isTagStop = (character: string): boolean => tagStop.test(character)

export const isTagGlue = (character: string): boolean => tagGlue.test(character)

const escapeLinkText = (text: string): string => text.replace(/[\\[\]|]/g, "\\$&")

const linkMarkup = (title: string, label?: string): string =>
  `[[${escapeLinkText(title)}${label ? `|${escapeLinkText(label)}` : ""}]]`

export const wikiLinkMarkup = (attrs: WikiLinkAttrs, titleOf: TitleOf): string =>
  linkMarkup((attrs.id ? titleOf(attrs.id) : attrs.title) ?? "", linkLabel(attrs))

/** `#title` where the reader would find the same title again, else `#[[title]]`. */
export const tagMarkup = (title: string, before = "", after = ""): string => {
  const bare =
    title &&
    !tagStop.test(title) &&
    !title.startsWith("/") &&
    !title.endsWith("/") &&
    !tagGlue.test(before.slice(-1)) &&
    (!after || tagStop.test(after.charAt(0)))
  return `#${bare ? title : linkMarkup(title)}`
}

/** The content as text in which links can be read back. */
export const contentMarkupText = (
  content: InlineContent,
  titleOf: TitleOf = () => undefined,
): string =>
  contentToText(content, attrs =>
    linkMarkup(titleOf(attrs.id) || attrs.title || "", linkLabel(attrs)),
  )
