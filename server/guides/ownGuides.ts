/** Gives each account the guides in its language, and says when one is completed. */
import { dayMs } from "#model/dates/dayMath.ts"
import type { Language } from "#model/i18n/languages.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { changesLanguage, languageOfAccount, textIn } from "../accounts/accountLanguage.ts"
import { ownRowId, type Row } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import type { Upload } from "../upload/uploadSession.ts"
import { type GuideTexts, guideTexts } from "./guideTexts.ts"

/** Before anyone had them. */
const startsAt = "2020-01-01T00:00:00.000Z"

const newcomerMs = 30 * dayMs

const statements = perStore(({ db }) => ({
  since: db.prepare<[string], string>("SELECT created_at FROM accounts WHERE id = ?").pluck(),
  progress: db.prepare<[string, string], Row>(
    `SELECT * FROM user_guides WHERE user_id = ? AND guide_id = ? AND deleted_at IS NULL
     ORDER BY version DESC`,
  ),
}))

/** The rows of one account's way through a guide, the latest first. */
export const progressRows = (store: Store, userId: string, guideId: string): readonly Row[] =>
  statements(store).progress.all(userId, guideId)

export const writeProgress = (store: Store, row: Row): void =>
  store.writeRow("user_guides", {
    ...row,
    version: store.nextVersion(String(row.user_id)),
    updated_at: new Date().toISOString(),
  })

const guideValues = (guide: GuideTexts, language: Language, isNewcomer: boolean) => {
  const text = textIn(language)
  const { size, title, body, cta, skip } = guide.modal
  return {
    name: text(guide.name),
    entry: JSON.stringify({
      trigger: guide.isForNewcomers && !isNewcomer ? "menu" : "whatsNew",
      label: text(guide.label),
      modal: { size, title: text(title), body: text(body), cta: text(cta), skip: text(skip) },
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

/** To be called when somebody opens the application. */
export const offerGuides = (store: Store, userId: string, language: Language): void => {
  writeGuides(store, userId, language)
  // What was only to be looked at is done by the next visit.
  for (const { id, steps } of guideTexts) {
    if (steps.length > 0) continue
    for (const row of progressRows(store, userId, id)) {
      if (row.started_at === null || row.completed_at !== null) continue
      writeProgress(store, { ...row, completed_at: new Date().toISOString() })
    }
  }
}

const stepsOf = (row: Row | undefined): unknown => parseJsonText(String(row?.steps ?? null))

/** A guide is completed with the last step that isn't optional. */
const completeGuide = (store: Store, userId: string, guideId: string, now: string): void => {
  const guide =
    store.readRow("guides", ownRowId(guideId, userId)) ?? store.readRow("guides", guideId)
  const steps = stepsOf(guide)
  const needed = (Array.isArray(steps) ? steps : []).filter(isRecord).filter(step => !step.optional)
  const rows = progressRows(store, userId, guideId)
  const done = new Set(
    rows.flatMap(row => {
      const times = stepsOf(row)
      return isRecord(times) ? Object.keys(times) : []
    }),
  )
  const [latest] = rows
  if (!latest || needed.length === 0 || rows.some(row => row.completed_at !== null)) return
  if (needed.every(({ id }) => done.has(String(id)))) {
    writeProgress(store, { ...latest, completed_at: now })
  }
}

/** After an upload was written: steps may have been the last ones, and guides follow the language. */
export const settleGuides = (upload: Upload): void => {
  const { store, userId, rows, now } = upload
  const changed = new Set(rows.changes("user_guides").map(({ after }) => String(after.guide_id)))
  for (const guideId of changed) completeGuide(store, userId, guideId, now)
  if (changesLanguage(upload)) writeGuides(store, userId, languageOfAccount(store, userId, []))
}
