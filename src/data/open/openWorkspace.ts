/** From a closed database to the first note on the screen. */

import { objectFromRow } from "#exchange/rowMappers.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { dayMs } from "#model/dates/dayMath.ts"
import { toIssue } from "#model/errors/appError.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import {
  bumpDataVersion,
  endLoading,
  outlineStore,
  setObjects,
  setSaveState,
  showInMain,
  showWhileLoading,
} from "#model/store/outlineStore.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { pause } from "#shared/lib/pause.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { keepEqualEntries } from "#shared/lib/sameValue.ts"
import { openNote, prepareNote } from "../bodies/bodyLoading.ts"
import { loadClasses } from "../objects/classes.ts"
import { loadSpaceId } from "../objects/datedLookup.ts"
import { type OfficialTemplate, setOfficialTemplates } from "../objects/definitionStores.ts"
import { loadFavorites } from "../objects/favorites.ts"
import { noteLayoutDefaults } from "../objects/noteLayouts.ts"
import { defaultTemplates } from "../objects/templateChoice.ts"
import { redirectsForNow } from "../remote/mergedNotes.ts"
import { followObjectsFrom, lastObjectChange } from "../remote/refreshObjects.ts"
import { endSaving, watchTreeChanges } from "../saving/saveScheduler.ts"
import { dataStore } from "../store/dataStore.ts"
import { stopWriting } from "../store/requestQueue.ts"
import { checkDamage, homeObjectId, syncDatabase } from "../sync/syncDatabase.ts"
import { startConnectAndBusyWatch } from "./busyWatch.ts"
import { tidyEarlierFiles } from "./damagedDatabase.ts"
import { memoryContent } from "./memoryContent.ts"
import { startOpenCounters } from "./openPeers.ts"
import {
  type OpenFailure,
  openTimeoutName,
  recoverFromOpenFailure,
  reportOpenRecovered,
} from "./openRecovery.ts"
import { openStagesDone, startOpenStages } from "./openStages.ts"
import { tidyMetaTables } from "./openSyncDatabase.ts"
import { watchUnfinishedWrites } from "./unfinishedWrites.ts"

/**
 * Functions that read the settings of the screens. They run again whenever settings have changed.
 */
interface LayoutHooks {
  readonly beforeLayouts: readonly (() => Promise<unknown>)[]
  readonly afterLayouts: readonly (() => Promise<unknown>)[]
}

interface OpenOptions {
  /** The note to begin with when the address names none. Called once the objects are known. */
  readonly noteInView?: () => string | null
  /**
   * The day in the page's address. Its page needs only few notes, so it shows before all others are
   * read.
   */
  readonly day?: string | null
  /**
   * Loads what stands above the lines of the first note. That note waits for it, or its lines would
   * move later.
   */
  readonly aboveLines?: () => Promise<unknown>
  readonly afterTemplates?: () => unknown
  readonly featureSettings?: LayoutHooks
}

type OpenOutcome = { readonly ok: true } | { readonly ok: false; readonly failure: OpenFailure }

let layoutHooks: LayoutHooks = { beforeLayouts: [], afterLayouts: [] }

export const runLayoutHooks = async (): Promise<void> => {
  const { beforeLayouts, afterLayouts } = layoutHooks
  await loadFavorites()
  for (const load of beforeLayouts) await load()
  await noteLayoutDefaults.load()
  for (const load of afterLayouts) await load()
}

/** Opens the database and shows the object, or the home note if there is no such object. */
export const openWorkspace = async (
  objectId: string,
  { noteInView, day, aboveLines, afterTemplates, featureSettings }: OpenOptions = {},
): Promise<OpenOutcome> => {
  if (featureSettings) layoutHooks = featureSettings
  startOpenCounters()
  startOpenStages()
  try {
    await openInTime(objectId)
  } catch (error) {
    checkDamage(error)
    return recoverFromOpenFailure(error)
  }
  try {
    reportOpenRecovered()
    const above = aboveLines?.()
    await watchUnfinishedWrites()
    const change = await lastObjectChange()
    const [ofDay] = await Promise.all([day ? readDay(day) : [], loadSettings(afterTemplates)])
    // The first note may take long to load, and by then the user may write in another one.
    watchTreeChanges()
    if (day && ofDay.length) await showDayWhileLoading(day, ofDay, noteInView, above)
    await loadObjects(change)
    await showFirstNote(objectId, noteInView, above)
    tidyMetaTables()
      .then(tidyEarlierFiles)
      .catch(error => console.warn("[open] the database could not be tidied", error))
  } catch (error) {
    // The next page begins with a sound database.
    if (checkDamage(error)) return recoverFromOpenFailure(error)
    reporter.reportError(error, { stage: "open-db", dbOpened: true })
    startConnectAndBusyWatch()
    await endSaving()
    goOnInMemory(error)
  }
  return { ok: true }
}

const openLimitMs = 20_000

/**
 * The limit only covers the database itself. The steps after that may take minutes, such as a first
 * sync, or an upload before an upgrade.
 */
const openInTime = async (firstId: string): Promise<void> => {
  let timer: ReturnType<typeof setTimeout> | undefined
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => {
      if (openStagesDone()) return
      const error = new Error(`opening the device database took longer than ${openLimitMs} ms`)
      error.name = openTimeoutName
      reject(error)
    }, openLimitMs)
  })
  try {
    await Promise.race([dataStore.open({ firstId }), limit])
  } finally {
    clearTimeout(timer)
  }
}

const loadSettings = async (afterTemplates?: () => unknown): Promise<void> => {
  loadSpaceId().catch(() => {})
  const loadTemplates = async () => {
    await loadOfficialTemplates().catch(error => {
      console.error("[open] official templates could not be read", error)
    })
    afterTemplates?.()
  }
  await Promise.all([
    loadTemplates(),
    loadClasses(),
    defaultTemplates.load(),
    loadRedirects(),
    runLayoutHooks(),
  ])
}

type NoteInView = OpenOptions["noteInView"]

/**
 * How far back to look for objects of a day: its cards count what was made and changed in any time
 * zone.
 */
const longestDay = 1.1 * dayMs

const readDay = async (day: string): Promise<readonly ObjectRecord[]> => {
  const { objects: rows } = await dataStore.objectsOfDay({ day, since: Date.now() - longestDay })
  return rows.map(objectFromRow)
}

/**
 * Longer waits don't help: a text that has to come from the server arrives only after all notes are
 * read, when the connection starts.
 */
const longestDayWait = 500

const showDayWhileLoading = async (
  day: string,
  objects: readonly ObjectRecord[],
  noteInView: NoteInView,
  above: Promise<unknown> | undefined,
): Promise<void> => {
  const own = objects.find(
    ({ objectClassId, properties }) =>
      objectClassId === classIds.dailyNote && properties.date === day,
  )
  // Reads the lines while the page draws what stands around them.
  const ahead = own && Promise.resolve(prepareNote(own.id))
  ahead?.catch(() => {})
  const { objects: made } = outlineStore.getState()
  showWhileLoading(objects.filter(({ id }) => !made.has(id)))
  const id = noteInView?.()
  if (!id) return
  const [show] = await Promise.all([id === own?.id ? ahead! : prepareNote(id), above])
  const shown = show()
  await Promise.race([shown, pause(longestDayWait)])
  // The caller that opens the first note later gets the same failure.
  shown.catch(() => {})
}

/** `change` is the number of the last change in the database before the objects were read. */
const loadObjects = async (change: number): Promise<void> => {
  const { objects: rows } = await dataStore.listObjects()
  // All objects are set at once, as every change of them draws the lists anew. Those that were
  // created meanwhile are newer than the rows.
  const { objects: made } = outlineStore.getState()
  setObjects([...rows.map(objectFromRow), ...made.values()])
  followObjectsFrom(change)
  startConnectAndBusyWatch()
}

const showFirstNote = async (
  objectId: string,
  noteInView: NoteInView,
  above: Promise<unknown> | undefined,
): Promise<void> => {
  const { objects } = outlineStore.getState()
  const id = objects.has(objectId) ? objectId : (noteInView?.() ?? homeObjectId())
  const isWanted = () => [null, id].includes(outlineStore.getState().objectId)
  await Promise.all([openNote(id, isWanted), above])
  endLoading()
}

/** Shows a single note to write in, which isn't saved. */
const goOnInMemory = (error: unknown): void => {
  stopWriting()
  const id = homeObjectId()
  const now = Date.now()
  setObjects([
    {
      id,
      title: "morvi-os",
      objectClassId: classIds.page,
      properties: {},
      createdAt: now,
      lastUpdated: now,
    },
  ])
  outlineStore.setState({ trees: new Map([[id, treeFromSpecs(memoryContent(), now)]]) })
  showInMain(id)
  setSaveState("memory", toIssue(error))
}

/**
 * Redirects that a merge of this page has changed meanwhile are newer than the answer, and stay.
 */
export const loadRedirects = async (): Promise<void> => {
  const before = outlineStore.getState().redirects
  const { redirects: stored } = await dataStore.objectRedirects()
  outlineStore.setState(({ redirects }) =>
    redirects === before
      ? { redirects: keepEqualEntries(redirects, redirectsForNow(stored), Object.is) }
      : {},
  )
}

// Official templates

interface TemplateRow {
  readonly id: string
  readonly kind: string
  readonly name: string
  readonly scopes: string | null
  readonly blocks: string | null
}

/** A skeleton in the user's language has the user's id at its end. */
const skeletonId = /^skeleton:(agency|reference)(?::|$)/

export const loadOfficialTemplates = async (): Promise<void> => {
  const rows = await syncDatabase.getAll<TemplateRow>(
    `SELECT id, kind, name, scopes, blocks FROM official_templates
    WHERE deleted_at IS NULL ORDER BY sort`,
  )
  const templates: OfficialTemplate[] = []
  const skeletons = new Map<string, readonly BlockSpec[]>()
  for (const { id, kind, name, scopes: scopeText, blocks: blockText } of rows) {
    const scopes = parseJsonText(scopeText)
    const blocks = parseJsonText(blockText) as BlockSpec[]
    if (!Array.isArray(blocks) || (scopes === null && (scopeText ?? "null") !== "null")) continue
    const part = kind === "part_skeleton" ? skeletonId.exec(id)?.[1] : undefined
    if (part) skeletons.set(part, blocks)
    if (kind === "template" && Array.isArray(scopes)) {
      templates.push({ name, scopes: scopes.map(String), blocks })
    }
  }
  setOfficialTemplates(templates, skeletons)
  bumpDataVersion()
}
