/** The elements of HTML that stand in notes, and what becomes of them. */

import { headingKinds } from "#model/blocks/blockKinds.ts"
import type { InlineMark } from "#model/content/inlineContent.ts"

const wordsOf = (names: string): readonly string[] => names.split(" ")

const marks: Readonly<Record<string, InlineMark>> = Object.fromEntries(
  Object.entries({
    bold: "b strong",
    italic: "i em cite dfn var",
    strike: "s del strike",
    underline: "u ins",
    code: "code kbd samp tt",
    highlight: "mark",
  }).flatMap(([type, names]) =>
    wordsOf(names).map(name => [name, { type } as InlineMark] as const),
  ),
)

export const markOf = (name: string): InlineMark | undefined => marks[name]

/** Elements that hold other blocks, without being one themselves. */
const containers = new Set(
  wordsOf(
    "html body div section article main header footer nav aside center figure figcaption address form fieldset dl hgroup note-foot thead tbody tfoot tr td th",
  ),
)

/** All other elements that can't stand within a line. */
const blocks = new Set([
  ...Object.keys(headingKinds),
  ...wordsOf("p ul ol menu li blockquote pre hr table details summary caption dt dd script style"),
  ...wordsOf("note-address"),
])

export const isBlockElement = (name: string): boolean => containers.has(name) || blocks.has(name)

/** Elements within a line that only change how their text looks. */
const plain = new Set(
  wordsOf(
    "a abbr acronym area audio base basefont bdi bdo big br button canvas col colgroup data datalist embed font frame frameset head iframe img input label legend link map meta meter noframes noscript object optgroup option output param picture progress q rb rp rt rtc ruby select slot small source span sub sup svg path g svg template textarea time title track video wbr",
  ),
)

export const isHtmlElement = (written: string): boolean => {
  const name = written.toLowerCase()
  return plain.has(name) || name in marks || (isBlockElement(name) && !name.startsWith("note-"))
}
