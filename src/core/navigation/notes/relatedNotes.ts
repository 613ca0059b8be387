/** Whether the user wants to see related notes. The settings own the switch; menus and panel ask. */
import { devicePref, jsonCodec } from "#data/prefs/preference.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"

/** The last known value, for the time before the account's settings are read. */
const relatedNotesPref = devicePref(
  "plenk-os:ai-related",
  jsonCodec(stored => stored === true),
)

export const relatedNotesStore = createStateStore({ on: relatedNotesPref.read() })

export const relatedNotesOn = (): boolean => relatedNotesStore.getState().on

export const useRelatedNotesOn = (): boolean => useStateStore(relatedNotesStore, ({ on }) => on)
