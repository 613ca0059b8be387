/*
 * Checks how a language is picked, switched and saved, how templates and plural forms are filled,
 * and how failures become issues and then words. The current language and the save callback are
 * state of the translate module, shared by the tests, so both are reset after each one.
 */
import { afterEach, expect, test } from "vitest"
import { AppError, makeIssue, toIssue } from "../errors/appError.ts"
import { issueText } from "../errors/issueText.ts"
import { pickLanguage } from "./languages.ts"
import { messages } from "./messages.ts"
import {
  currentLanguage,
  fillTemplate,
  initLanguage,
  onLanguageChange,
  setLanguage,
  translateAny,
} from "./translate.ts"

afterEach(() => initLanguage({ preferred: [], save: () => {} }))

// A script in the tag outweighs the region, so zh-Hans-HK is Simplified although zh_HK is
// Traditional. A saved choice beats the preferences, but an unknown one is ignored.
test.each([
  [["zh-Hant-HK"], null, "zh-TW"],
  [["zh-Hans-HK"], null, "zh-CN"],
  [["zh_HK"], null, "zh-TW"],
  [["zh-SG"], null, "zh-CN"],
  [["en-GB"], null, "en"],
  [["fr", "en"], null, "en"],
  [["fr"], null, "zh-CN"],
  [["zh-CN", "en"], "en", "en"],
  [["zh-TW"], "klingon", "zh-TW"],
])("of %j, with %j saved, the language is %s", (preferred, saved, language) => {
  expect(pickLanguage(preferred, saved)).toBe(language)
})

test("a chosen language is saved, one from elsewhere is only shown", () => {
  const saved: string[] = []
  const seen: string[] = []
  // Listeners hear only real changes, so the first "en" is recorded because the reset left another
  // language current.
  const stop = onLanguageChange(() => seen.push(currentLanguage()))
  const save = (language: string) => saved.push(language)
  initLanguage({ preferred: ["en"], save })
  setLanguage("zh-TW")
  // Starting again with a saved language shows it without calling `save`, hence the single entry
  // in `saved`.
  initLanguage({ preferred: ["en"], saved: "en", save })
  // Listeners live as long as the module; without this, the reset and later tests would still call
  // this one.
  stop()
  expect(seen).toEqual(["en", "zh-TW", "en"])
  expect(saved).toEqual(["zh-TW"])
})

test("placeholders without a value stay as written, and values are not read as templates", () => {
  // The value holds both a placeholder and `$&`, which a replacement string would expand. Filling
  // is a single pass with a replacer function, so both survive.
  expect(fillTemplate("{{a}} and {{b}}", { a: "{{b}} $&" })).toBe("{{b}} $& and {{b}}")
})

test("a key without any text says itself", () => {
  expect(translateAny("errors.unheardOf")).toBe("errors.unheardOf")
  // Every plain object inherits `constructor`, so a lookup that didn't ask for own keys would find
  // a function here.
  expect(translateAny("constructor")).toBe("constructor")
})

/** Numbers in these are never 1, or stand for no count. */
const neverOne = [
  "codeBlock.showAllLines",
  "tableBlock.pasteCut",
  "healthCheck.curveTitle",
  "history.empty",
  "history.onlyNow",
  "history.pick",
  "history.errorTooOld",
  "imports.allNotesTooLong",
  "imports.failedMidway",
  "firstSync.progress",
  "dates.daysAgo",
  "wengu.heatAria",
  "tagWall.recent",
  "tasks.repeatEveryDays",
  "tasks.repeatEveryWeeks",
  "tasks.repeatEveryMonths",
  "tasks.repeatEveryYears",
  "tasks.lastDays",
]

test("English texts have a form for one wherever a number stands before a plural", () => {
  const number = "(count|formattedCount|v\\d|days|weeks|every|rows|n|skipped|gain)"
  // Matches a number followed by a word in -s, with up to two words between: “{{count}} new notes”
  // matches, “{{count}} less” does not because of its double s.
  const plural = new RegExp(`\\{\\{${number}\\}\\} (\\w+ ){0,2}\\w+[^s\\W]s\\b`)
  // Rows with plural forms or lists are no strings and pass. A new match needs a `one` form, or a
  // place in `neverOne` if its number can't be 1.
  const missing = Object.entries(messages).filter(
    ([key, [, , english]]) =>
      typeof english === "string" && plural.test(english) && !neverOne.includes(key),
  )
  expect(missing.map(([key]) => key)).toEqual([])
})

test("an issue is put into words when it is shown, the one inside it too", () => {
  // The inner failure stays an issue with its own code and parameters, so the same object can be
  // worded in either language below.
  const issue = makeIssue("errors.saveObject", {
    v0: toIssue(new AppError("errors.fileTooLarge", { v0: 1234 })),
  })
  expect(issueText(issue, "en")).toBe("Could not save: Files may have at most 1,234")
  expect(issueText(issue, "zh-CN")).toBe("保存失败：文件不能超过 1,234")
  expect([issueText(null), issueText("as it is")]).toEqual(["", "as it is"])
})

test("every failure becomes an issue or a text", () => {
  expect(toIssue(new AppError("errors.emptyTitle"))).toEqual({ code: "errors.emptyTitle" })
  // A foreign `code` such as ENOSPC is not taken for an issue code; the message is kept instead.
  expect(toIssue(Object.assign(new Error("disk full"), { code: "ENOSPC" }))).toBe("disk full")
  expect(toIssue(new Error("disk I/O error"))).toEqual({ code: "errors.deviceFull" })
  // A plain object with an issue code counts as an issue, without being an `AppError`.
  expect(toIssue({ code: "errors.needOnline" })).toEqual({ code: "errors.needOnline" })
  expect(toIssue(404)).toBe("404")
})
