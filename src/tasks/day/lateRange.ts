import { accountPref } from "#data/prefs/accountPrefs.ts"
import { prefDerivedStore, setPref, textCodec } from "#data/prefs/preference.ts"
import type { LateWindow } from "#model/tasks/taskSections.ts"

export const lateRangePref = accountPref<LateWindow>(
  "dayTasksLateRange",
  textCodec({
    parse: text => (text === "3" || text === "all" ? text : "7"),
    serialize: range => range,
  }),
)

/** How far back late tasks show among those of today; the sidebar counts the same ones. */
export const lateRangeStore = prefDerivedStore(() => ({ range: lateRangePref.read() }), {
  prefs: [lateRangePref],
  refresh: store => store.setState({ range: lateRangePref.read() }),
})

export const setLateRange = (range: LateWindow): void => {
  lateRangeStore.setState({ range })
  setPref(lateRangePref, range)
}
