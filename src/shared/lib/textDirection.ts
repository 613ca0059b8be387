const letter = /\p{L}/u
const rightToLeft =
  /[\p{Script=Hebrew}\p{Script=Arabic}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}\p{Script=Adlam}]/u

/**
 * Whether the text runs from right to left. Like `unicode-bidi: plaintext`, that
 * depends on its first letter.
 */
export const isRightToLeft = (text: string): boolean =>
  rightToLeft.test(letter.exec(text)?.[0] ?? "")
