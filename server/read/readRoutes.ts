import { isRecord } from "#shared/lib/isRecord.ts"
import { failure, json } from "../http/exchange.ts"
import { readJson } from "../http/readBody.ts"
import type { Route } from "../http/router.ts"
import { chosenNotes, liveNotesOf, type Reader } from "./liveNotes.ts"
import { previewLines, writtenNotes } from "./notePreviews.ts"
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

  texts(name: string): readonly string[] {
    const value = this.members[name]
    if (Array.isArray(value) && value.every(item => typeof item === "string")) return value
    throw failure(400, "invalid_request")
  }

  count(name: string, most: number): number {
    const value = Number(this.members[name])
    if (!Number.isInteger(value) || value < 0) throw failure(400, "invalid_request")
    return Math.min(value, most)
  }
}

/** What devices ask about notes that they don't hold. Only live notes of the account answer. */
const answers: Readonly<Record<string, (reader: Reader, question: Question) => unknown>> = {
  search: (reader, question) => ({
    rows: searchBlocks(reader, question.text("query"), question.count("limit", 500)),
  }),
  "search-groups": (reader, question) => ({ groups: countHits(reader, question.text("query")) }),
  "search-in": (reader, question) =>
    searchInNotes(
      reader,
      chosenNotes(reader, question.texts("objectIds")),
      question.text("query"),
      question.count("perNote", 500),
    ),
  "unlinked-mentions": (reader, question) =>
    unlinkedMentions(reader, {
      objectId: question.text("objectId"),
      names: question.texts("names"),
      limit: question.count("limit", 500),
    }),
  previews: (reader, question) => {
    const max = question.count("max", 20)
    const notes = chosenNotes(reader, question.texts("objectIds"))
    const lines = notes.map(({ id }) => [id, previewLines(reader.store, id, max)])
    return { previews: Object.fromEntries(lines) }
  },
  "calendar-content": (reader, question) => ({
    ids: writtenNotes(reader.store, chosenNotes(reader, question.texts("objectIds"))),
  }),
  related: (reader, question) =>
    relatedNotes(reader, question.text("objectId"), question.count("limit", 50)),
  "notes-with-content": reader => ({ objectIds: writtenNotes(reader.store, liveNotesOf(reader)) }),
}

export const readRoutes: readonly Route[] = Object.entries(answers).map(([name, answer]) => ({
  method: "POST",
  path: `/api/read/${name}`,
  handle: async ({ request, store, account }) =>
    json(await answer({ store, account }, new Question(await readJson(request)))),
}))
