/*
 * Answers the request to open a guide as a note. The route finds the guide and hands
 * `commitWithRoom` a function that begins the work: it looks through the account's progress for a
 * note that is still there, or else writes one in the account's language. The progress row is
 * stored last, since it needs the id of the note that was found or written.
 */
import { randomUUID } from "node:crypto"
import type { BlockSpec } from "#model/blocks/block.ts"
import { textToContent } from "#model/content/contentText.ts"
import type { Language } from "#model/i18n/languages.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { languageOfAccount, type Texts, textIn } from "../accounts/accountLanguage.ts"
import { commitWithRoom, type Steps } from "../fairness/groupCommit.ts"
import type { Route } from "../http/exchange.ts"
import { failure, json } from "../http/reply.ts"
import { languagesOf } from "../http/requestHead.ts"
import { importedLines } from "../imports/importedLines.ts"
import { writeNotes } from "../imports/writeNotes.ts"
import type { Row } from "../store/buckets.ts"
import type { Store } from "../store/openStore.ts"
import { findOwnRow, spacesOfUser } from "../store/ownRows.ts"
import { emptyRow } from "../upload/rowDraft.ts"
import { type GuideTexts, guideTexts } from "./guideTexts.ts"
import { progressRows, writeProgress } from "./ownGuides.ts"

const noteBlocks = (guide: GuideTexts, language: Language): BlockSpec[] => {
  const text = textIn(language)
  const line = (texts: Texts): BlockSpec => ({ content: textToContent(text(texts)) })
  const steps = guide.steps.map(
    ({ id, lead, text: how, hasLine }): BlockSpec => ({
      kind: "guideStep",
      props: { guide: guide.id, step: id },
      content: [
        { type: "text", text: text(lead), marks: [{ type: "bold" }] },
        { type: "text", text: text(how) },
      ],
      ...(hasLine && { children: [{ content: [] }] }),
    }),
  )
  // A guide without `intro` or `outro` gets just its steps, in the order of the texts.
  return [...(guide.intro ?? []).map(line), ...steps, ...(guide.outro ?? []).map(line)]
}

function* writeNote(
  store: Store,
  userId: string,
  guide: GuideTexts,
  language: Language,
): Steps<string> {
  // Ties the parts together: the note, its body and later the progress row all carry this id.
  const objectId = randomUUID()
  const note = {
    id: objectId,
    title: textIn(language)(guide.name),
    classId: classIds.page,
    properties: {},
    changedAt: new Date().toISOString(),
  }
  const lines = importedLines(objectId, noteBlocks(guide, language), () => undefined)
  yield* writeNotes(store, userId, {
    jobId: null,
    spaceId: spacesOfUser(store, userId)[0]!,
    notes: [note],
    bodies: [{ objectId, lines }],
  })
  return objectId
}

/**
 * A row that isn't found gives undefined rather than null, so it counts as gone, just like a note
 * with a date in `deleted_at`.
 */
const isThere = (store: Store, userId: string, objectId: unknown): objectId is string =>
  typeof objectId === "string" &&
  findOwnRow(store, userId, "objects", objectId)?.deleted_at === null

/** Opens the guide's note, or makes a new one if the account has none or has deleted it. */
function* startGuide(store: Store, userId: string, guide: GuideTexts, preferred: string[]) {
  // `latest` is the newest progress even if its note is gone, `known` the newest note that is
  // still there. If the newest row has a deleted note and an older one a note that exists, the
  // newest row is written again with the older one's note.
  let latest: Row | undefined
  let known: string | undefined
  for (const row of progressRows(store, userId, guide.id)) {
    yield
    latest ??= row
    if (isThere(store, userId, row.object_id)) {
      known = row.object_id
      break
    }
  }
  const objectId =
    known ?? (yield* writeNote(store, userId, guide, languageOfAccount(store, userId, preferred)))
  const now = new Date().toISOString()
  // An earlier row is used again with its id and the steps done so far. Only an account without
  // progress gets a new row.
  const row = latest ?? {
    ...emptyRow("user_guides", randomUUID()),
    user_id: userId,
    guide_id: guide.id,
    steps: "{}",
    created_at: now,
  }
  // Opening a guide again keeps the times of the first start. `writeProgress` gives the row a new
  // version.
  writeProgress(store, {
    ...row,
    object_id: objectId,
    seen_at: row.seen_at ?? now,
    started_at: row.started_at ?? now,
  })
  return { objectId, created: known === undefined }
}

export const guideRoutes: readonly Route[] = [
  {
    method: "POST",
    path: "/api/guides/:id/start",
    names: { id: null },
    handle: async ({ request, store, account, params }) => {
      // A guide that lands in the settings has no note to open, so its id gets 404 like an unknown
      // one.
      const guide = guideTexts.find(({ id, landing }) => id === params.id && landing.kind === "doc")
      if (!guide) throw failure(404, "not_found")
      // A function, since a generator that has run can't be started over. Each call makes a fresh
      // one.
      const begin = () => startGuide(store, account.id, guide, languagesOf(request))
      return json(await commitWithRoom(store, account.id, begin))
    },
  },
]
