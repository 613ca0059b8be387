import { isRecord } from "#shared/lib/isRecord.ts"
import { createBreaks, createTurns } from "../fairness/fairShares.ts"
import type { Route } from "../http/exchange.ts"
import { readJson } from "../http/readBody.ts"
import { failure, json } from "../http/reply.ts"
import { chosenNotes, liveNotesOf, type Reader } from "./liveNotes.ts"
import { type PreviewLine, previewLines, writtenNotes } from "./notePreviews.ts"
import { relatedNotes } from "./relatedNotes.ts"
import { countHits, searchBlocks, searchInNotes } from "./searchNotes.ts"
import { unlinkedMentions } from "./unlinkedMentions.ts"

/** The members of a question, which must be what they are asked for as. */
class Question {
  private readonly members: Readonly<Record<string, unknown>>

  constructor(members: unknown) {
    if (!isRecord(members)) throw failure(400, "invalid_request")
    this.members = members
  }

  text(name: string): string {
    const value = this.members[name]
    if (typeof value !== "string") throw failure(400, "invalid_request")
    return value
  }

  texts(name: string, most: number): readonly string[] {
    const value = this.members[name]
    if (!Array.isArray(value) || !value.every(item => typeof item === "string")) {
      throw failure(400, "invalid_request")
    }
    if (value.length > most) throw failure(413, "too_many")
    return value
  }

  count(name: string, most: number): number {
    const value = this.members[name]
    if (typeof value !== "number" || !Number.isInteger(value) || value < 0) {
      throw failure(400, "invalid_request")
    }
    return Math.min(value, most)
  }
}

/** A device asks about the notes that it shows, of which a calendar has the most. */
const mostNotes = 5000
/** A title and its aliases. */
const mostNames = 500

/** What devices ask about notes that they don't hold. Only live notes of the account answer. */
const answers: Readonly<Record<string, (reader: Reader, question: Question) => unknown>> = {
  search: async (reader, question) => ({
    rows: await searchBlocks(reader, question.text("query"), question.count("limit", 500)),
  }),
  "search-groups": async (reader, question) => ({
    groups: await countHits(reader, question.text("query")),
  }),
  "search-in": async (reader, question) =>
    searchInNotes(
      reader,
      await chosenNotes(reader, question.texts("objectIds", mostNotes)),
      question.text("query"),
      question.count("perNote", 500),
    ),
  "unlinked-mentions": (reader, question) =>
    unlinkedMentions(reader, {
      objectId: question.text("objectId"),
      names: question.texts("names", mostNames),
      limit: question.count("limit", 500),
    }),
  previews: async (reader, question) => {
    const max = question.count("max", 20)
    const previews: Record<string, readonly PreviewLine[]> = {}
    const takeBreak = createBreaks()
    for (const { id } of await chosenNotes(reader, question.texts("objectIds", mostNotes))) {
      await takeBreak()
      previews[id] = await previewLines(reader.store, id, max)
    }
    return { previews }
  },
  "calendar-content": async (reader, question) => {
    const notes = await chosenNotes(reader, question.texts("objectIds", mostNotes))
    return { ids: await writtenNotes(reader.store, notes) }
  },
  related: (reader, question) =>
    relatedNotes(reader, question.text("objectId"), question.count("limit", 50)),
  "notes-with-content": async reader => ({
    objectIds: await writtenNotes(reader.store, await liveNotesOf(reader)),
  }),
}

/** However many questions an account asks at once, others wait for one of a kind. */
const turns = createTurns()

export const readRoutes: readonly Route[] = Object.entries(answers).map(([name, answer]) => ({
  method: "POST",
  path: `/api/read/${name}`,
  handle: async ({ request, store, account }) => {
    const question = new Question(await readJson(request))
    return json(
      await turns.take(`${account.id} ${name}`, async () => answer({ store, account }, question)),
    )
  },
}))
