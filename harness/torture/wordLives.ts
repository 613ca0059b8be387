/**
 * Everything that is typed carries a word of its own. What becomes of each is written down here, so
 * that a word which is missing in the end can be told from one that somebody took away, and so that
 * whoever has to find the fault can read how it came to that.
 */
export interface WordLives {
  /** A new word of this author. */
  create(author: string): string
  /** The word was never written: the application took no edit at that moment. */
  forget(word: string): void
  tell(words: Iterable<string>, event: string): void
  /** Something that may concern many words: all, unless it names places by the start of their ids. */
  report(event: string): void
  /** Somebody who had the word before their eyes deleted or overwrote it. */
  letGo(words: Iterable<string>, event: string): void
  /** What was let go of stands somewhere now. */
  expect(words: Iterable<string>, event: string): void
  /** A word that stood in two places was taken from one of them; somebody else may take the other. */
  takeCopy(word: string, author: string): void
  /** The page was gone before it had said that the word is saved. */
  loseUnsaved(words: Iterable<string>, event: string): void
  /** All words that must be found, wherever they are by now. */
  expected(): string[]
  account(word: string): string
}

const pattern = /‹[^‹›]+›/g

export const wordsIn = (text: string): string[] => text.match(pattern) ?? []

interface Life {
  readonly events: string[]
  isExpected: boolean
  /** Who took it from a place while it stood in another. */
  readonly takers: Set<string>
}

/** The first and the last events say most; a word that many devices move about has hundreds. */
const eventsShown = 80

export const createWordLives = (): WordLives => {
  const start = Date.now()
  const lives = new Map<string, Life>()
  const reports: string[] = []
  let count = 0

  const timed = (event: string) =>
    `${((Date.now() - start) / 1000).toFixed(3).padStart(8)} ${event}`
  const tell: WordLives["tell"] = (words, event) => {
    for (const word of new Set(words)) lives.get(word)?.events.push(timed(event))
  }
  const setExpected = (isExpected: boolean) => (words: Iterable<string>, event: string) => {
    const told = [...words]
    tell(told, event)
    for (const word of told) {
      const life = lives.get(word)
      if (life) life.isExpected = isExpected
    }
  }
  const stopExpecting = setExpected(false)
  const eventsOf = (word: string): string[] => {
    // Its line can have got another id on the way.
    const named = reports.filter(report => report.includes(word))
    const events = [...(lives.get(word)?.events ?? []), ...named]
    const places = new Set(events.join(" ").match(/\b[0-9a-f]{8}\b/g))
    const concerned = reports.filter(report => {
      const concerns = report.match(/\b[0-9a-f]{8}\b/g)
      return !concerns || concerns.some(place => places.has(place))
    })
    return [...new Set([...events, ...concerned])].sort()
  }
  return {
    create: author => {
      const word = `‹${author}.${++count}›`
      lives.set(word, { events: [], isExpected: true, takers: new Set() })
      return word
    },
    forget: word => lives.delete(word),
    tell,
    report: event => reports.push(timed(event)),
    letGo: stopExpecting,
    expect: setExpected(true),
    takeCopy: (word, author) => {
      const takers = lives.get(word)?.takers.add(author)
      if (takers && takers.size > 1)
        stopExpecting([word], `was taken by ${[...takers].join(" and ")}`)
    },
    loseUnsaved: stopExpecting,
    expected: () => [...lives].flatMap(([word, { isExpected }]) => (isExpected ? [word] : [])),
    account: word => {
      const events = eventsOf(word)
      const left = events.length - eventsShown
      const half = eventsShown / 2
      const shown =
        left > 0
          ? [...events.slice(0, half), `     … ${left} more …`, ...events.slice(-half)]
          : events
      return [`The life of ${word} (seconds, what happened):`, ...shown].join("\n")
    },
  }
}
