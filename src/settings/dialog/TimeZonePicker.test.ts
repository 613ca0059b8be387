/*
 * Builds, sorts and searches one small zone list at a fixed winter instant, so daylight saving
 * can't shift the expected offsets.
 */
import { expect, test } from "vitest"
import { filterTimeZoneOptions, sortTimeZoneOptions, timeZoneOption } from "./TimeZonePicker.tsx"

const winter = Date.parse("2026-01-15T12:00:00Z")

test("a zone is found by offset, city and name", () => {
  const options = sortTimeZoneOptions(
    ["Asia/Shanghai", "America/New_York", "America/St_Johns", "Etc/Unknown_Place", "UTC"],
    winter,
    "en",
  )
  const find = (query: string) => filterTimeZoneOptions(options, query).map(({ zone }) => zone)
  // Word order and letter case don't matter to the search.
  expect(find("york NEW")).toEqual(["America/New_York"])
  expect(find("gmt+8")).toEqual(["Asia/Shanghai"])
  // St. John's is at GMT-3:30, hence -(3 * 60 + 30) = -210.
  expect(options.map(({ offset }) => offset)).toEqual([-300, -210, 0, 0, 480])
  expect(timeZoneOption("Etc/Unknown_Place", winter, "en").label).toBe("(GMT) Unknown Place")
})
