/*
 * Checks the names, icons, colours and titles that users see for classes, properties, options and
 * places, mostly where a fallback decides. Tests that need classes of the user install them in a
 * registry shared by the whole module, and the lookups then read them by id. That registry is
 * emptied after each test, so each one has to install what it needs. Titles are checked against a
 * small set of notes and tags built in the test itself.
 */
import { afterEach, expect, test } from "vitest"
import { messages } from "#model/i18n/messages.ts"
import { builtinClassIds, classIds } from "#model/objects/builtinClasses.ts"
import { maturityProperty, taskStatusProperty } from "#model/objects/builtinProperties.ts"
import { builtinClasses, newCustomClass } from "#model/objects/classDefinitions.ts"
import {
  classLabel,
  classLabelWithUnit,
  optionLabel,
  optionWords,
  periodAwareClassLabel,
  propertyLabel,
} from "#model/objects/classLabels.ts"
import { installCustomClasses } from "#model/objects/classRegistry.ts"
import { initialOutlineState } from "#model/store/outlineState.ts"
import { documentTitle, routeTitle } from "../routes/routeTitles.ts"
import {
  chipClassOfColor,
  chipClassOfOption,
  classColors,
  classIconName,
  classNodeColorVariable,
  paletteColors,
} from "./classAppearance.tsx"

/**
 * `more` is spread last, so a test can replace any default or unset it with undefined.
 */
const custom = (id: string, more = {}) => ({ ...newCustomClass(id, "配方", 1), ...more })

// Without this, classes such as `plain` would still be known in later tests.
afterEach(() => installCustomClasses(new Map()))

test("everything built in has a name in each language", () => {
  // A Chinese character in an English label shows that its translation is missing.
  const hanText = /\p{Script=Han}/u
  for (const classId of builtinClassIds) {
    expect(classLabel(classId, "en")).not.toMatch(hanText)
    for (const property of builtinClasses.get(classId)!.properties) {
      expect(propertyLabel(property, "en")).not.toMatch(hanText)
      for (const option of property.options ?? []) {
        expect(optionLabel(option, "en")).not.toMatch(hanText)
      }
    }
  }
  expect(Object.values(messages).flat()).not.toContain("")
})

test("a name that the user gave stands in every language", () => {
  const [next] = taskStatusProperty.options
  expect(optionLabel(next!, "en")).toBe("Next")
  // The id is still that of the built-in option; only the changed name keeps the translation from
  // being used.
  expect(optionLabel({ ...next!, name: "马上" }, "en")).toBe("马上")
  expect(optionWords(maturityProperty.options[0]!, "en")).toBe("seed")
  expect(propertyLabel({ ...maturityProperty, name: "等级" }, "en")).toBe("等级")
  installCustomClasses(new Map([["x", custom("x")]]))
  expect(classLabel("x", "en")).toBe("配方")
  expect(classLabelWithUnit(`${classIds.period}:week`, "en")).toBe("Period · Week")
  expect(periodAwareClassLabel(classIds.period, "en")).toBe("Period · Year")
})

test("icons and colours fall back to what there is", () => {
  installCustomClasses(
    new Map([
      ["plain", custom("plain", { color: undefined, icon: "rocket" })],
      ["rose", custom("rose", { color: "rose", icon: "map" })],
      ["odd", custom("odd", { color: "mauve" })],
    ]),
  )
  // `constructor` is a name that plain objects inherit, so it shows that lookups by id don't pick
  // up inherited members.
  const icons = ["plain", "rose", classIds.tag, classIds.okr, "unknown", "constructor"]
  // `rocket` isn't an icon that users can choose, so `plain` gets `file`. The tag's icon comes
  // from its built-in look, while the look for `okr` has none, so `target` comes from the class
  // definition.
  expect(icons.map(classIconName)).toEqual(["file", "map", "hash", "target", "file", "file"])
  expect(classColors("rose")).toEqual({ light: "#EC003F", dark: "#FF637E" })
  // Both end up blue: one class has no colour, the other has one that the palette lacks.
  expect([classColors("plain"), classColors("odd")]).toEqual(
    Array(2).fill({ light: "#155DFC", dark: "#51A2FF" }),
  )
  // A class that is neither built in nor installed takes the look of a page, not the blue of the
  // user's classes.
  expect(["rose", "plain", classIds.period, "unknown"].map(classNodeColorVariable)).toEqual([
    "--color-rose-500",
    "--color-blue-500",
    "--type-time-node",
    "--type-page-node",
  ])
  expect(paletteColors).toHaveLength(18)
  expect(chipClassOfColor("mauve")).toBe(chipClassOfColor("gray"))
  // The third maturity option has level 3, and `m` marks the maturity scale.
  expect(chipClassOfOption(maturityProperty.options[2]!)).toBe("scale-chip scale-m3")
})

test("places have titles, and the window shows the last part of one below another note", () => {
  const note = (id: string, title: string, objectClassId: string = classIds.page) =>
    ({ id, title, objectClassId, properties: {}, createdAt: 1, lastUpdated: 1 }) as const
  // Whether a title is shortened depends on what is above it: `b` is a note and the parent of `a`,
  // whereas `d`, the parent of `c`, is a tag. No object is called Travel.
  const objects = [
    note("a", "读书/如何阅读一本书"),
    note("b", "读书"),
    note("c", "C 412/26"),
    note("d", "C 412", classIds.tag),
    note("e", "Travel/Japan", classIds.tag),
  ].reduce((all, object) => all.set(object.id, object), initialOutlineState.objects)
  // Each row has the address, the title of the place and the title of the window. `C 412/26` stays
  // whole although it contains a slash, and places that aren't found leave only the application's
  // name in the window.
  const titles = [
    ["/o/a/z/x", "读书/如何阅读一本书", "如何阅读一本书 - morvi-os"],
    ["/o/c", "C 412/26", "C 412/26 - morvi-os"],
    ["/notes?tag=e", "Travel/Japan", "Japan - morvi-os"],
    ["/o/x", "找不到该内容", "morvi-os"],
    ["/path?p=%222026%22", "2026", "2026 - morvi-os"],
    ["/path", "", "morvi-os"],
    ["/journal/2026-05-17", "2026-05-17", "2026-05-17 - morvi-os"],
    ["/search?q=x", "搜索", "搜索 - morvi-os"],
    [`/notes?type=${classIds.task}`, "任务", "任务 - morvi-os"],
    ["/notes?tag=a", "读书/如何阅读一本书", "如何阅读一本书 - morvi-os"],
    ["/notes?tag=gone", "全部笔记", "morvi-os"],
  ]
  for (const [href, title, windowTitle] of titles) {
    expect([routeTitle(href!, objects), documentTitle(href!, objects)]).toEqual([
      title,
      windowTitle,
    ])
  }
})
