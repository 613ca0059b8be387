/** Reads numbers as people write them, with signs that separate thousands or begin the decimals. */

/** A number such as "1.250", which is a thousand in some countries, and little more than one in others. */
export interface UnclearNumber {
  readonly sign: "," | "."
  readonly asThousands: number
  readonly asDecimal: number
}

/** Whether the sign stands only where one separates thousands, or also hundreds, as in India. */
const separatesThousands = (text: string, sign: string): boolean =>
  /^[1-9]\d{0,2}(?: \d{2,3})* \d{3}$/.test(text.replaceAll(sign, " "))

/** Blanks that stand between other digits than thousands, or behind a comma: two numbers and not one. */
const severalNumbers = /\d\s+(?!\d{3}(?!\d))\d|\d{4}\s+\d|[.,]\s+(?!\d{3}(?!\d))\d|\d{4}[.,]\s/

/** An apostrophe between thousands, as in Switzerland. */
const apostrophes = /(?<=\d)['’](?=\d{3}(?!\d))/g

/**
 * Reads a written number, which may have wide digits of Chinese keyboards, blanks and a printed minus. A comma or point that
 * can't separate thousands begins the decimals. NaN for other texts.
 */
export const readNumber = (text: string): number | UnclearNumber => {
  const signs = text.normalize("NFKC").replace("−", "-").replace(apostrophes, " ")
  if (severalNumbers.test(signs)) return Number.NaN
  const written = signs.replace(/\s/g, "")
  const [, minus, digits, power] = /^([-+]?)([.,]*\d[\d.,]*)(e[-+]?\d+)?$/i.exec(written) ?? []
  if (!digits) return Number.NaN
  const read = (whole: string, decimals: string) => {
    const number = Number(`${minus}${whole.replace(/[.,]/g, "")}.${decimals}${power ?? ""}`)
    return Number.isFinite(number) ? number : Number.NaN
  }
  const [sign] = /[.,](?=\d*$)/.exec(digits) ?? []
  if (!sign) return read(digits, "")
  const end = digits.lastIndexOf(sign)
  const [whole, decimals] = [digits.slice(0, end), digits.slice(end + 1)]
  if (/[.,]/.test(whole)) {
    if (separatesThousands(digits, sign)) return read(digits, "")
    const other = sign === "." ? "," : "."
    return separatesThousands(whole, other) ? read(whole, decimals) : Number.NaN
  }
  if (!separatesThousands(digits, sign)) return read(whole, decimals)
  return {
    sign: sign as UnclearNumber["sign"],
    asThousands: read(digits, ""),
    asDecimal: read(whole, decimals),
  }
}
