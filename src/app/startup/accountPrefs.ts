/*
 * Gathers the preferences that follow the user from device to device and hands them to the sync as
 * one list. A new one made with accountPref has to be entered there as well. The test beside this
 * code looks for each name as text, indented by two spaces and followed by a comma and a line
 * break, so entries need a line of their own.
 */
import { backlinksViewPref } from "#collections/backlinks/backlinksView.ts"
import { tagWallPref } from "#collections/tags/tagWallPrefs.ts"
import {
  graphFiltersPref,
  graphPacePref,
  graphShapePref,
  graphSoundPref,
  treeFormPref,
  treeLevelPref,
} from "#core/navigation/notes/viewPreferences.ts"
import { colorThemePref, contrastPref } from "#core/navigation/theme/themeStore.ts"
import { currentAccount } from "#data/account/account.ts"
import { editorPref } from "#data/prefs/editorPrefs.ts"
import type { AnyPref } from "#data/prefs/preference.ts"
import { recentEmojiPref } from "#data/prefs/recentEmoji.ts"
import { recentTagsPref } from "#data/prefs/recentTags.ts"
import { accountPrefRows, startPrefSync } from "#data/sync/prefSync.ts"
import { highlightColorPref } from "#editor/content/highlightPreference.ts"
import { conversionClassPref } from "#objects/convert/conversionRequest.ts"
import { withPropertiesPref } from "#print/printDialogStore.ts"
import { timeZonePref } from "#settings/dialog/manualTimeZone.ts"
import { matrixIntroPref, matrixRainPref } from "#settings/matrix/matrixPrefs.ts"
import { lateRangePref } from "#tasks/day/lateRange.ts"
import { deviceTimeZonePref, followDeviceTimeZone } from "./deviceTimeZone.ts"
import { languagePref } from "./language.ts"

/** The preferences that belong to the user and not to the device. */
const accountPrefList: readonly AnyPref[] = [
  colorThemePref,
  contrastPref,
  matrixRainPref,
  matrixIntroPref,
  languagePref,
  editorPref,
  treeFormPref,
  treeLevelPref,
  graphShapePref,
  graphSoundPref,
  graphPacePref,
  graphFiltersPref,
  backlinksViewPref,
  withPropertiesPref,
  lateRangePref,
  recentTagsPref,
  tagWallPref,
  recentEmojiPref,
  highlightColorPref,
  conversionClassPref,
  timeZonePref,
  deviceTimeZonePref,
]

export const syncAccountPrefs = async (): Promise<void> => {
  await startPrefSync(accountPrefRows, currentAccount()?.user.id ?? "", accountPrefList)
  // Runs only once startPrefSync has resolved, which also covers deviceTimeZonePref from the list.
  // If that call rejects, the device's time zone isn't followed and the error goes to the caller.
  followDeviceTimeZone()
}
