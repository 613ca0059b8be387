/** Reads the guides from the database, and stores which steps the user has done. */

import { storedJson } from "#data/prefs/localValues.ts"
import { insertRow } from "#data/store/insertRow.ts"
import { syncDatabase } from "#data/sync/syncDatabase.ts"
import {
  type Guide,
  mergeGuideStates,
  mergeStepTimes,
  parseGuides,
  type StepTimes,
  type StoredRow,
  type UserGuideState,
} from "#exchange/parseGuides.ts"
import { isoToMs, nowIso } from "#exchange/rowMappers.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { currentLanguage, translate } from "#model/i18n/translate.ts"
import { textsIn } from "#shared/lib/textOf.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { type GuidesState, guidesStore } from "./guidesStore.ts"

/**
 * Both queries that feed mergeGuideStates share these columns, so reading for display and reading
 * before a write see the same fields.
 */
const progressColumns = `id, guide_id, seen_at, started_at, dismissed_at, completed_at, steps,
  object_id, version`

// Reading

/** Removes the marks of steps whose stored state was read since. */
const stillUnread = (
  optimistic: GuidesState["optimistic"],
  states: GuidesState["states"],
): GuidesState["optimistic"] =>
  new Map(
    [...optimistic].flatMap(([guideId, steps]) => {
      // With marks for a and b and only a stored, b stays marked. A guide whose marks are all
      // stored drops out of the map.
      const stored = states.get(guideId)?.steps
      const unread = [...steps].filter(([stepId]) => !stored?.has(stepId))
      return unread.length > 0 ? [[guideId, new Map(unread)] as const] : []
    }),
  )

const toldGuides = storedJson("plenk-os:guides-completed-told", textsIn)

/**
 * Announces guides that have just been completed, once per device. Guides that were complete when
 * the page was opened don't count.
 */
const announceCompletedGuides = (
  previous: GuidesState["states"],
  states: GuidesState["states"],
  guides: readonly Guide[],
): void => {
  const told = new Set(toldGuides.read())
  for (const { id, name, steps } of guides) {
    // A missing state and a null time both count as not completed, so a guide whose first row
    // arrives already completed is news as well.
    const isNews = states.get(id)?.completedAt != null && previous.get(id)?.completedAt == null
    if (!isNews || told.has(id)) continue
    told.add(id)
    emitEvent("guide.completed", { guideId: id })
    // A guide without steps still emits the event, but shows no message.
    if (steps.length > 0) showToast(translate("guides.completed", { name }), { kind: "success" })
  }
  toldGuides.write([...told])
}

/**
 * Replaces guides, progress and nickname in one update, after all three queries have succeeded. If
 * one fails, the promise rejects and the store keeps what it had.
 */
export const reloadGuides = async (): Promise<void> => {
  const [guideRows, progressRows, user] = await Promise.all([
    syncDatabase.getAll<StoredRow>(
      `SELECT id, name, entry, landing, steps, priority, starts_at, ends_at, sort
       FROM guides WHERE deleted_at IS NULL`,
    ),
    syncDatabase.getAll<StoredRow>(`SELECT ${progressColumns} FROM user_guides`),
    syncDatabase.getOptional<{ display_name: string | null }>(
      "SELECT display_name FROM users LIMIT 1",
    ),
  ])
  const guides = parseGuides(guideRows, currentLanguage())
  const states = mergeGuideStates(progressRows)
  // Taken after the queries, so that steps marked while they ran are still in the optimistic map
  // and aren't lost in the update below.
  const before = guidesStore.getState()
  guidesStore.setState({
    loaded: true,
    guides,
    states,
    nickname: user?.display_name ?? null,
    optimistic: stillUnread(before.optimistic, states),
  })
  // Comes after the update, so listeners to guide.completed find the new states in the store.
  if (before.loaded) announceCompletedGuides(before.states, states, guides)
}

// Writing

const timeColumns = {
  seenAt: "seen_at",
  startedAt: "started_at",
  dismissedAt: "dismissed_at",
} as const

type GuideTime = keyof typeof timeColumns

/** Times are ISO strings. */
type GuideChange = { readonly [Time in GuideTime]?: string } & { readonly steps?: StepTimes }

/** The columns that the change adds. Times that are stored already stay. */
const patchOf = (
  current: UserGuideState | undefined,
  { steps, ...times }: GuideChange,
): Readonly<Record<string, string>> => {
  // Stays empty if the change adds nothing, which tells writeGuideState to skip the write. The
  // completion time isn't among timeColumns, so it is read here but never written.
  const patch: Record<string, string> = {}
  for (const [name, column] of Object.entries(timeColumns) as [GuideTime, string][]) {
    const time = times[name]
    if (time !== undefined && (current?.[name] ?? null) === null) patch[column] = time
  }
  const known: StepTimes = current?.steps ?? new Map()
  // The earliest time of a step wins: with 10:00 stored, 09:00 is new and 11:00 is not.
  const isNew = ([id, time]: readonly [string, string]) =>
    !known.has(id) || isoToMs(time)! < isoToMs(known.get(id))!
  if (steps && [...steps].some(isNew)) {
    // The column holds all steps as one JSON object, so the known ones have to be written along
    // with the new one, or they would be lost.
    patch.steps = JSON.stringify(Object.fromEntries(mergeStepTimes(known, steps)))
  }
  return patch
}

/**
 * Reading and writing share a transaction, so two changes made at nearly the same time can't both
 * start from the old row, insert twice or overwrite each other's steps.
 */
export const writeGuideState = (guideId: string, change: GuideChange): Promise<void> =>
  syncDatabase.writeTransaction(async tx => {
    const rows = await tx.getAll<StoredRow>(
      `SELECT ${progressColumns} FROM user_guides WHERE guide_id = ?`,
      [guideId],
    )
    // There may be several rows for one guide, for instance from two devices. They are merged for
    // the comparison, and the update goes to the row whose id the merged state carries.
    const current = mergeGuideStates(rows).get(guideId)
    const patch = patchOf(current, change)
    const columns = Object.keys(patch)
    if (columns.length === 0) return
    const now = nowIso()
    if (current) {
      // Only column names from patchOf get into the SQL text; the values are bound. Keys and
      // values of the patch have the same order, so placeholders and parameters match.
      await tx.execute(
        `UPDATE user_guides SET ${columns.map(column => `${column} = ?`).join(", ")}, updated_at = ?
         WHERE id = ?`,
        [...Object.values(patch), now, current.id],
      )
      return
    }
    const user = await tx.getOptional<{ id: string }>("SELECT id FROM users LIMIT 1")
    // Rejects the whole write. Callers have to handle this, as step tracking does by taking its
    // mark back.
    if (!user) throw new Error("user not synced yet")
    await insertRow(tx, "user_guides", {
      id: crypto.randomUUID(),
      user_id: user.id,
      guide_id: guideId,
      seen_at: patch.seen_at ?? null,
      started_at: patch.started_at ?? null,
      dismissed_at: patch.dismissed_at ?? null,
      steps: patch.steps ?? "{}",
      version: 0,
      created_at: now,
      updated_at: now,
    })
  })

/** Handles failures of writes that nobody waits for. */
export const logGuideFailure = (error: unknown): void => console.error("[guides]", error)

export const markGuideSeen = (guideId: string): Promise<void> =>
  writeGuideState(guideId, { seenAt: nowIso() })

/**
 * Starting counts as seeing, too, for guides that open without a dialog. If the dialog has stored
 * an earlier seen time, that one stays.
 */
export const markGuideStarted = (guideId: string): Promise<void> => {
  const now = nowIso()
  return writeGuideState(guideId, { seenAt: now, startedAt: now })
}

export const markGuideDismissed = (guideId: string): Promise<void> =>
  writeGuideState(guideId, { dismissedAt: nowIso() })

/**
 * The map with one entry is merged into the stored steps and doesn't replace them.
 */
export const recordGuideStep = (guideId: string, stepId: string, time: string): Promise<void> =>
  writeGuideState(guideId, { steps: new Map([[stepId, time]]) })
