/** Pairs the delimiters of Markdown emphasis. */

export type Emphasis = "bold" | "italic" | "strike" | "highlight"

/** A text, or a place where an emphasis begins or ends. */
export type EmphasisPiece =
  { readonly text: string } | { readonly begins: Emphasis } | { readonly ends: Emphasis }

const emphasisOf: Readonly<Record<string, Emphasis>> = {
  "**": "bold",
  __: "bold",
  "*": "italic",
  "~~": "strike",
  "==": "highlight",
}

/**
 * Whether the sign stands between digits, as in "60*40*30", "5**2" and "20~~25". There it isn't emphasis.
 */
export const isBetweenDigits = (before: string, after: string): boolean =>
  /^\d\d$/.test(before + after)

/** Emphasis that is read between digits nevertheless: "99~~199~~", "138**1234**5678". */
const markedWord = /(\*\*|~~)[\p{L}\d.]+\1/uy

/** Behind these, one asterisk belongs to the word before it, as in "milk*2, eggs*6" and "name*, phone*". */
const behindWord = /[\p{L}\p{N})）]\d|\w[.,;:?!)]|\S[,，。；：？！、）]/u

/** Whether the sign is between two letters of a word. Chinese has no such words. */
const isWithinWord = (sign: string, text: string, at: number): boolean =>
  /^[\p{Lu}\p{Ll}]{2}$/u.test(text.charAt(at - 1) + text.charAt(at + sign.length))

/**
 * Whether the sign and the next one belong to two words, as in "Leser*innen und Autor*innen", "tod*s l*s"
 * and "geht`s, hab`s".
 */
export const isPartOfWords = (sign: string, text: string, at: number): boolean => {
  const end = at + sign.length
  const next = isWithinWord(sign, text, at) ? text.indexOf(sign, end) : -1
  return next > 0 && isWithinWord(sign, text, next) && /\P{L}/u.test(text.slice(end, next))
}

/** Whether the delimiters at a place of the text can begin an emphasis. */
export const emphasisBegins = (run: string, text: string, at: number): boolean => {
  if (!/^[*~]/.test(run)) return true
  const [before, after] = [text.charAt(at - 1), text.charAt(at + run.length)]
  if (run === "*" && isPartOfWords(run, text, at)) return false
  if (!isBetweenDigits(before, after)) return run !== "*" || !behindWord.test(before + after)
  markedWord.lastIndex = at
  return markedWord.test(text)
}

/**
 * Whether a run of delimiters can begin or end an emphasis. The marked text begins and ends with a visible
 * character, and "=" with blanks on both sides is an operator.
 */
const sidesOf = (run: string, before: string, after: string) => {
  const [blankBefore, blankAfter] = [/^\s/.test(before), /^\s/.test(after)]
  if (run.startsWith("=")) {
    const isFree = blankBefore && blankAfter
    return { opens: !isFree && after !== "", closes: !isFree && before !== "" }
  }
  // Underscores inside a word belong to a name such as my__name.
  const isName = (character: string) => run.startsWith("_") && /\w/.test(character)
  return {
    opens: after !== "" && !blankAfter && !isName(before),
    closes:
      before !== "" &&
      !blankBefore &&
      !isName(after) &&
      // Two signs can also end an emphasis between digits, as in "~~199~~99".
      (run.length === 2 || !isBetweenDigits(before, after)),
  }
}

/**
 * Pairs the delimiters of a text, taken from left to right, and adds pieces for them. Delimiters without a
 * partner in the same line stay text. A run can serve two neighbours: "**a***b*" is a bold a and an italic
 * b.
 */
export class EmphasisPairs<Piece> {
  readonly #pieces: (Piece | EmphasisPiece)[]
  /** The delimiters that wait for a partner, with the index of their piece. */
  readonly #waiting = new Map<string, number>()

  constructor(pieces: (Piece | EmphasisPiece)[]) {
    this.#pieces = pieces
  }

  /** `canOpen` is false where emphasis may end but not begin. */
  take(run: string, before: string, after: string, canOpen: boolean): void {
    const { opens, closes } = sidesOf(run, before, after)
    const rest = closes ? this.#close(run) : run
    const text = opens && canOpen && rest.length < 4 ? this.#open(rest) : rest
    if (text) this.#pieces.push({ text })
  }

  endLine(): void {
    this.#waiting.clear()
  }

  #close(run: string): string {
    let rest = run
    const startOf = (delimiter: string): number => this.#waiting.get(delimiter) ?? -1
    const innermostFirst = [run[0]!.repeat(2), run[0]!].sort((a, b) => startOf(b) - startOf(a))
    for (const delimiter of innermostFirst) {
      const start = startOf(delimiter)
      // Two asterisks don't end an emphasis that began with one: in "*a **b" they begin another.
      const isOther = delimiter.length === 1 && run.length === 2
      if (start < 0 || rest.length < delimiter.length || isOther) continue
      const emphasis = emphasisOf[delimiter]!
      this.#pieces[start] = { begins: emphasis }
      this.#pieces.push({ ends: emphasis })
      this.#forgetFrom(start, delimiter)
      rest = rest.slice(delimiter.length)
    }
    return rest
  }

  /**
   * Delimiters inside an emphasis that found no partner there stay text, as the second asterisk in
   * "**5*3** and 2*4".
   */
  #forgetFrom(start: number, delimiter: string): void {
    for (const [other, place] of this.#waiting) {
      // The first run of "***a** b*" begins two emphases, and either may end first.
      const isSameRun = place === start + 1 && other[0] === delimiter[0]
      if (place >= start && !isSameRun) this.#waiting.delete(other)
    }
  }

  #open(run: string): string {
    let rest = run
    for (const delimiter of [run.slice(0, 1).repeat(2), run.slice(0, 1)]) {
      if (!emphasisOf[delimiter] || rest.length < delimiter.length) continue
      this.#waiting.set(delimiter, this.#pieces.length)
      this.#pieces.push({ text: delimiter })
      rest = rest.slice(delimiter.length)
    }
    return rest
  }
}
