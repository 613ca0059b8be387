/** Whether the user wants to see related notes, on all devices. */
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { devicePref, jsonCodec } from "#data/prefs/preference.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { watchTable } from "#data/sync/syncDatabase.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"

/** The last known value, for the time before the account's settings are read. */
const relatedNotesPref = devicePref(
  "plenk-os:ai-related",
  jsonCodec(stored => stored === true),
)

const relatedNotesStore = createStateStore({ on: relatedNotesPref.read() })

export const relatedNotesOn = (): boolean => relatedNotesStore.getState().on

export const useRelatedNotesOn = (): boolean => useStateStore(relatedNotesStore, ({ on }) => on)

const show = (on: boolean): void => {
  relatedNotesStore.setState({ on })
  relatedNotesPref.write(on)
}

const setting = { key: "aiRelated", scope: "user" } as const

export const setAiRelated = (on: boolean): void => {
  show(on)
  dataStore.setSetting({ ...setting, value: JSON.stringify(on) }).catch(showSaveFailure)
}

export const loadAiRelated = async (): Promise<void> => {
  const before = relatedNotesOn()
  const { value } = await dataStore.getSetting(setting)
  // What was chosen meanwhile is newer, and its own writing brings the next reading.
  if (relatedNotesOn() !== before) return
  const on = parseJsonText(value) === true
  if (on !== before) show(on)
}

export const watchAiRelated = (): (() => void) => watchTable("user_settings", loadAiRelated, 300)
