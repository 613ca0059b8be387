/**
 * Every text that is typed contains a unique word, and this records what happens to each of them.
 * So a lost word can be told from a deleted one, and its history helps to find the fault.
 */
export interface WordLives {
  /** Creates a new word for this author. */
  create(author: string): string
  /** The application didn't accept the word, so it was never written. */
  forget(word: string): void
  tell(words: Iterable<string>, event: string): void
  /**
   * An event that may concern many words: all of them, unless it names places by the beginnings of
   * their ids.
   */
  report(event: string): void
  /**
   * The words may be missing from now on, since a user who saw them has deleted or overwritten
   * them.
   */
  letGo(words: Iterable<string>, event: string): void
  /** Words that were deleted before must exist again. */
  expect(words: Iterable<string>, event: string): void
  /** The word appears in two places and was removed from one. Another user may remove the other. */
  takeCopy(word: string, author: string): void
  /**
   * The words may be missing, since the page was closed before it had saved them. If they had just been taken
   * away again, they may also be back, as that wasn't saved either.
   */
  loseUnsaved(words: Iterable<string>, event: string): void
  /**
   * The words that are in none of these texts are gone for good, unless a user brings them back.
   */
  bury(texts: string): void
  /** A user brings words back. Without words, it may be any of them. */
  dig(words?: Iterable<string>): void
  /**
   * A user takes a note out of the trash, by the beginning of its id. With it come all its words, also those
   * that another device has deleted for good with the note.
   */
  digNote(place: string): void
  buried(): Iterable<string>
  /** All words that must exist somewhere. */
  expected(): string[]
  account(word: string): string
}

const pattern = /‹[^‹›]+›/g

export const wordsIn = (text: string): string[] => text.match(pattern) ?? []

interface Life {
  readonly events: string[]
  isExpected: boolean
  /** The users who removed the word from one place while it was in another. */
  readonly takers: Set<string>
}

/** Only the first and last events are shown, since a word may have hundreds. */
const eventsShown = 400

export const createWordLives = (): WordLives => {
  const start = Date.now()
  const lives = new Map<string, Life>()
  const reports: string[] = []
  const buried = new Set<string>()
  const dugNotes = new Set<string>()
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
    // The line of the word may have got another id.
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
    expect: (words, event) => {
      const told = [...words]
      setExpected(true)(told, event)
      for (const word of told) buried.delete(word)
    },
    takeCopy: (word, author) => {
      const takers = lives.get(word)?.takers.add(author)
      if (takers && takers.size > 1)
        stopExpecting([word], `was taken by ${[...takers].join(" and ")}`)
    },
    loseUnsaved: (words, event) => {
      const told = [...words]
      stopExpecting(told, event)
      for (const word of told) buried.delete(word)
    },
    bury: texts => {
      const there = new Set(wordsIn(texts))
      for (const word of lives.keys()) if (!there.has(word)) buried.add(word)
    },
    dig: (words = [...buried]) => {
      for (const word of words) buried.delete(word)
    },
    digNote: place => dugNotes.add(place),
    buried: () => {
      const isInDugNote = (word: string) =>
        lives.get(word)?.events.some(event => [...dugNotes].some(place => event.includes(place)))
      return [...buried].filter(word => !isInDugNote(word))
    },
    expected: () => [...lives].flatMap(([word, { isExpected }]) => (isExpected ? [word] : [])),
    account: word => {
      const events = eventsOf(word)
      const hidden = events.length - eventsShown
      const half = eventsShown / 2
      const shown =
        hidden > 0
          ? [...events.slice(0, half), `     … ${hidden} more …`, ...events.slice(-half)]
          : events
      return [`The life of ${word} (seconds, what happened):`, ...shown].join("\n")
    },
  }
}
