/*
 * Serves each entry of the `answers` table as a POST route under `/api/read/`. The JSON body
 * becomes a `Question`, which checks a member when an answer asks for it and throws the refusal as
 * a reply. The answer runs inside `answerInTurn` and `readNotes`, which supply the breaks, the
 * room and the `Reader`, and its result is sent as JSON. A new entry in the table is all that a
 * new route needs.
 */
import { isRecord } from "#shared/lib/isRecord.ts"
import { ownerOf } from "../fairness/owners.ts"
import { answerInTurn } from "../fairness/turns.ts"
import type { Route } from "../http/exchange.ts"
import { readJson } from "../http/readBody.ts"
import { failure, json } from "../http/reply.ts"
import { chosenNotes, type Reader, readNotes } from "./liveNotes.ts"
import { notesWithContent, type PreviewLine, previewLines } from "./notePreviews.ts"
import { relatedNotes } from "./relatedNotes.ts"
import { countHits, searchBlocks, searchInNotes } from "./searchNotes.ts"
import { unlinkedMentions } from "./unlinkedMentions.ts"

/** Reads the members of a request. Throws a reply if one has the wrong type. */
class Question {
  private readonly members: Readonly<Record<string, unknown>>

  constructor(members: unknown) {
    if (!isRecord(members)) throw failure(400, "invalid_request")
    this.members = members
  }

  /**
   * A member that is `null` counts as present, so reading it afterwards is refused instead of
   * falling back to a default.
   */
  has(name: string): boolean {
    return this.members[name] !== undefined
  }

  text(name: string): string {
    const value = this.members[name]
    if (typeof value !== "string") throw failure(400, "invalid_request")
    return value
  }

  /**
   * An empty list is valid. One with more than `most` items is refused, since cutting it would
   * silently leave out notes or names; `count` lowers its number instead.
   */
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
    // A limit of 1000 with a bound of 500 becomes 500, and 0 stays 0. Fractions and negative
    // numbers were refused above.
    return Math.min(value, most)
  }
}

/** The most notes in a request. A device asks for those that it shows, and a year's calendar has the most. */
const mostNotes = 5000
/** The most names of a note: its title and aliases. */
const mostNames = 500

/** The answers to questions about notes that aren't on the device. They only use the account's live notes. */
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
      // Clients before 2027 don't send them.
      longerNames: question.has("longerNames") ? question.texts("longerNames", mostNames) : [],
      limit: question.count("limit", 500),
    }),
  previews: async (reader, question) => {
    // Read before the loop, so a malformed `max` is refused before any note is read.
    const max = question.count("max", 20)
    const previews: Record<string, readonly PreviewLine[]> = {}
    // Ids that `chosenNotes` leaves out get no key in the answer, which differs from the empty
    // list of a note without text.
    for (const { id } of await chosenNotes(reader, question.texts("objectIds", mostNotes))) {
      previews[id] = await previewLines(reader, id, max)
    }
    return { previews }
  },
  "calendar-content": async (reader, question) => {
    const notes = await chosenNotes(reader, question.texts("objectIds", mostNotes))
    return { ids: await notesWithContent(reader, notes) }
  },
  related: (reader, question) =>
    relatedNotes(reader, question.text("objectId"), question.count("limit", 50)),
  "notes-with-content": async reader => ({
    objectIds: await notesWithContent(reader, (await reader.list()).notes),
  }),
}

export const readRoutes: readonly Route[] = Object.entries(answers).map(([name, answer]) => ({
  method: "POST",
  path: `/api/read/${name}`,
  handle: async ({ request, store, account }) => {
    // The body is read before asking for a turn, so a slow upload or a body that is no object
    // doesn't take one up. The single members are only checked once the answer runs.
    const question = new Question(await readJson(request))
    return json(
      await answerInTurn(ownerOf(store, account.id), name, (takeBreak, room) =>
        readNotes({ store, account, takeBreak, room }, reader => answer(reader, question)),
      ),
    )
  },
}))
