/** The "@" at the end of a typed task, behind which one names a note that it belongs to. */

const mention = /(?:^|\s)@([^\s@]*)$/

/** Null while no note is being named; empty right behind the "@". */
export const contextQuery = (text: string): string | null => mention.exec(text)?.[1] ?? null

/** What stays once the note was picked. */
export const withoutContextQuery = (text: string): string =>
  text.replace(/@[^\s@]*$/, "").replace(/\s+$/, " ")
