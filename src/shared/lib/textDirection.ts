const letter = /\p{L}/u
const rightToLeft =
  /[\p{Script=Hebrew}\p{Script=Arabic}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}\p{Script=Adlam}]/u

/** A text runs as its first letter does, and so do browsers with `unicode-bidi: plaintext`. */
export const isRightToLeft = (text: string): boolean =>
  rightToLeft.test(letter.exec(text)?.[0] ?? "")
