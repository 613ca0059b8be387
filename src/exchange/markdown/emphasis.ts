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

/** Asterisks and tildes between digits are signs, as in "60*40*30", "5**2" and "20~~25". */
const isBetweenDigits = (before: string, after: string): boolean => /^\d\d$/.test(before + after)

/** Two of them mark a word even there: "99~~199~~", "138**1234**5678". */
const markedWord = /(\*\*|~~)[\p{L}\d.]+\1/uy

/** As in "milk*2, eggs*6" and "name*, phone*": one asterisk there belongs to the word before it. */
const behindWord = /[\p{L}\p{N})）]\d|\w[.,;:?!)]|\S[,，。；：？！、）]/u

/** Whether the delimiters at a place of the text can begin an emphasis. */
export const emphasisBegins = (run: string, text: string, at: number): boolean => {
  if (!/^[*~]/.test(run)) return true
  const [before, after] = [text.charAt(at - 1), text.charAt(at + run.length)]
  if (!isBetweenDigits(before, after)) return run !== "*" || !behindWord.test(before + after)
  markedWord.lastIndex = at
  return markedWord.test(text)
}

/** Delimiters stand at the visible end of what they mark. An operator in a text stands free. */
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
      // Two of them end what they have begun: "~~199~~99".
      (run.length === 2 || !isBetweenDigits(before, after)),
  }
}

/**
 * Takes the delimiters of a text from left to right and adds pieces for them. One that finds no
 * partner on its line stays text. Neighbours may share a run: "**a***b*" is a bold a and an italic b.
 */
export class EmphasisPairs<Piece> {
  readonly #pieces: (Piece | EmphasisPiece)[]
  /** Opening delimiters without a partner yet: the place of their piece. */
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
      // The two asterisks in "*a **b" begin something of their own.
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

  /** What began inside and didn't end there is text: the second asterisk of "**5*3** and 2*4". */
  #forgetFrom(start: number, delimiter: string): void {
    for (const [other, place] of this.#waiting) {
      // The opening run of "***a** b*" begins both, and either may end first.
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
