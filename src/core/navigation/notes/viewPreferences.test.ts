// @vitest-environment happy-dom
import { expect, test } from "vitest"
import { panelStore } from "../tabs/panel.ts"
import {
  graphFiltersPref,
  graphShapePref,
  graphSoundPref,
  openKnowledgeTree,
  parseGraphFilters,
  takeKnowledgeTreeMode,
  treeFormPref,
  treeLevelPref,
} from "./viewPreferences.ts"

// Texts that don't fit fall back: level 7 isn't offered, `Brain` differs from `brain` by its
// capital, and a lone brace isn't JSON. For the sound, only `off` turns it off.
test.each([
  [treeLevelPref, "0", 0],
  [treeLevelPref, "7", null],
  [treeLevelPref, "", null],
  [graphSoundPref, "yes", true],
  [graphSoundPref, "off", false],
  [graphShapePref, "Brain", "classic"],
  [graphFiltersPref, "{", parseGraphFilters(null)],
])("the stored text of %o", (pref, text, value) => {
  localStorage.setItem(pref.key, text)
  expect(pref.read()).toEqual(value)
})

test("stored filters change the defaults one by one", () => {
  // The 0 for tags isn't a boolean, so the default stays. The array has none of the filter names,
  // so `local` keeps its defaults.
  const filters = parseGraphFilters('{"global":{"time":true,"tags":0},"local":[]}')
  expect(filters.global).toEqual({ tags: true, blockRefs: true, time: true })
  expect(filters.local).toEqual({ tags: true, blockRefs: true, time: true })
})

test("asking for the knowledge tree shows it as a map, once in the mode asked for", () => {
  openKnowledgeTree(true)
  expect(panelStore.getState()).toMatchObject({ open: true, active: "tree" })
  expect(treeFormPref.read()).toBe("mindmap")
  // The first call clears the request, hence null from the second.
  expect([takeKnowledgeTreeMode(), takeKnowledgeTreeMode()]).toEqual(["fullscreen", null])
})
