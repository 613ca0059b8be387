/** Writes the guides for each account in its language, and records when the user has completed one. */
import { dayMs } from "#model/dates/dayMath.ts"
import { type Language, supportedLanguages } from "#model/i18n/languages.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { textIn } from "../accounts/accountLanguage.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import { ownRowId, type Row } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import type { Upload } from "../upload/uploadSession.ts"
import { type GuideTexts, guideTexts } from "./guideTexts.ts"

/** Earlier than any account, so that the guides are on offer for all. */
const startsAt = "2020-01-01T00:00:00.000Z"

const newcomerMs = 30 * dayMs

const statements = perStore(({ db }) => ({
  since: db.prepare<[string], string>("SELECT created_at FROM accounts WHERE id = ?").pluck(),
  // Each device that was offline can have made one.
  progress: db
    .prepare<[string, string], string>(
      `SELECT id FROM user_guides WHERE user_id = ? AND guide_id = ? AND deleted_at IS NULL
       ORDER BY version DESC LIMIT 100`,
    )
    .pluck(),
}))

/** The stored progress of an account in a guide, the latest row first. Each is only read when it is needed. */
export function* progressRows(store: Store, userId: string, guideId: string): Generator<Row> {
  for (const id of statements(store).progress.all(userId, guideId)) {
    const row = store.readRow("user_guides", id)
    if (row) yield row
  }
}

export const writeProgress = (store: Store, row: Row): void =>
  store.writeRow("user_guides", {
    ...row,
    version: store.nextVersion(String(row.user_id)),
    updated_at: new Date().toISOString(),
  })

const textsOf = (guide: GuideTexts, language: Language) => {
  const text = textIn(language)
  const { size, title, body, cta, skip } = guide.modal
  return {
    name: text(guide.name),
    label: text(guide.label),
    modal: { size, title: text(title), body: text(body), cta: text(cta), skip: text(skip) },
  }
}

const guideValues = (guide: GuideTexts, language: Language, isNewcomer: boolean) => {
  const { name, ...entry } = textsOf(guide, language)
  return {
    name,
    entry: JSON.stringify({
      trigger: guide.isForNewcomers && !isNewcomer ? "menu" : "whatsNew",
      ...entry,
      // Each device shows its own language, which may differ from that of the account's other ones.
      languages: Object.fromEntries(
        supportedLanguages.map(({ code }) => [code, textsOf(guide, code)]),
      ),
    }),
    landing: JSON.stringify(guide.landing),
    steps: JSON.stringify(
      guide.steps.map(({ id, on, where, optional }) => ({ id, on, where, optional })),
    ),
    priority: guide.priority,
  }
}

const writeGuides = (store: Store, userId: string, language: Language): void => {
  const since = Date.parse(statements(store).since.get(userId) ?? "")
  const isNewcomer = Date.now() - since < newcomerMs
  guideTexts.forEach((guide, sort) => {
    const id = ownRowId(guide.id, userId)
    const values = { ...guideValues(guide, language, isNewcomer), sort }
    const stored = store.readRow("guides", id)
    if (stored && Object.entries(values).every(([column, value]) => stored[column] === value))
      return
    store.writeRow("guides", {
      ...values,
      id,
      user_id: userId,
      starts_at: startsAt,
      version: store.nextVersion("guides"),
      updated_at: new Date().toISOString(),
    })
  })
}

/** Writes the guides of an account. Must be called when somebody opens the application. */
export const offerGuides = (store: Store, userId: string, language: Language): void => {
  writeGuides(store, userId, language)
  // A guide without steps counts as completed when the application is opened again.
  for (const { id, steps } of guideTexts) {
    if (steps.length > 0) continue
    const [row] = progressRows(store, userId, id)
    if (!row || row.started_at === null || row.completed_at !== null) continue
    writeProgress(store, { ...row, completed_at: new Date().toISOString() })
  }
}

const stepsOf = (row: Row | undefined): unknown => parseJsonText(String(row?.steps ?? null))

/** Marks a guide as completed once all steps are done that aren't optional. */
function* completeGuide(store: Store, userId: string, guideId: string, now: string): Steps<void> {
  const guide =
    store.readRow("guides", ownRowId(guideId, userId)) ?? store.readRow("guides", guideId)
  const steps = stepsOf(guide)
  const needed = (Array.isArray(steps) ? steps : []).filter(isRecord).filter(step => !step.optional)
  if (needed.length === 0) return
  const missing = new Set(needed.map(({ id }) => String(id)))
  let latest: string | undefined
  for (const row of progressRows(store, userId, guideId)) {
    yield
    if (row.completed_at !== null) return
    latest ??= row.id
    const times = stepsOf(row)
    for (const id of missing) if (isRecord(times) && Object.hasOwn(times, id)) missing.delete(id)
  }
  const row = missing.size === 0 && latest && store.readRow("user_guides", latest)
  if (row) writeProgress(store, { ...row, completed_at: now })
}

/** Must be called after an upload was written, which can have finished a guide. */
export function* settleGuides(upload: Upload): Steps<void> {
  const { store, userId, rows, now } = upload
  const changed = new Set(rows.changes("user_guides").map(({ after }) => String(after.guide_id)))
  for (const guideId of changed) {
    yield* completeGuide(store, userId, guideId, now)
  }
}
