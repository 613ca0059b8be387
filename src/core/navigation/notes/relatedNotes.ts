/** Whether the user wants to see related notes. The choice holds on all devices. */
import { devicePref, jsonCodec } from "#data/prefs/preference.ts"
import { sharedSetting } from "#data/prefs/sharedSetting.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"

export const relatedNotes = sharedSetting({
  key: "aiRelated",
  scope: "user",
  parse: text => parseJsonText(text) === true,
  copy: devicePref(
    "plenk-os:ai-related",
    jsonCodec(stored => stored === true),
  ),
})

export const relatedNotesOn = relatedNotes.get

export const useRelatedNotesOn = (): boolean =>
  useStateStore(relatedNotes.store, ({ value }) => value)
