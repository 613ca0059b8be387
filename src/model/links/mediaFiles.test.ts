/*
 * Checks how file sizes are written, how files and their stored settings are read when members
 * have the wrong type, and how text is split at time stamps.
 */
import { expect, test } from "vitest"
import {
  displayWidthOf,
  formatBytes,
  formatStorageSize,
  isVideoFile,
  localImageInfo,
  pdfHeightOf,
} from "./mediaFiles.ts"
import { splitTimestamps } from "./videoLinks.ts"

test("sizes", () => {
  // 1536 bytes are 1.5 KB, and whole kilobytes are rounded, hence "2 KB"; megabytes keep one
  // decimal.
  expect([0, 1023, 1536, 1_572_864, -1, Number.NaN, "7"].map(formatBytes)).toEqual([
    "0 B",
    "1023 B",
    "2 KB",
    "1.5 MB",
    "",
    "",
    "",
  ])
  // One byte would round to 0.0 MB; anything above zero is raised to 0.1 so that it doesn't look
  // empty.
  expect([0, 1, 1_048_576, 20_971_520, 1.5 * 1024 ** 3].map(formatStorageSize)).toEqual([
    "0 MB",
    "0.1 MB",
    "1 MB",
    "20 MB",
    "1.5 GB",
  ])
})

test("files are known by type or name, whatever else is stored", () => {
  expect(isVideoFile({ assetId: "a", name: "Talk.MOV" })).toBe(true)
  expect(isVideoFile({ assetId: "a", name: "Talk.mp4", mime: "video/mp2t" })).toBe(false)
  expect(isVideoFile({ name: "Talk.mp4" })).toBe(false)
  expect(isVideoFile({ assetId: "a", name: ["x.mp4"], mime: {} })).toBe(false)
  expect(
    [79, 80.4, "90", Number.NaN].map(displayWidth => displayWidthOf({ displayWidth })),
  ).toEqual([undefined, 80, undefined, undefined])
  // A number out of range is clamped, so 9 becomes 240, while a missing height or a string gives
  // the default of 600.
  expect([undefined, 9, "700"].map(pdfHeight => pdfHeightOf({ pdfHeight }))).toEqual([
    600, 240, 600,
  ])
  expect(localImageInfo({ mime: "image/png", width: 4, height: 3, bytes: 2048 })).toEqual([
    "PNG",
    "4×3",
    "2 KB",
  ])
  expect(localImageInfo({ width: 4 })).toEqual([])
})

// In the last case nothing matches: seconds need two digits and stay below 60, and a stamp can't
// be cut out of a longer run of digits and colons.
test.each<[string, (string | number)[]]>([
  ["", [""]],
  ["at 1:05, then 01:02:03.", ["at ", 65, ", then ", 3723, "."]],
  ["1:2 12:60 1:23:45:67 123:45", ["1:2 12:60 1:23:45:67 123:45"]],
])("time stamps in %j", (text, runs) => {
  const split = splitTimestamps(text)
  expect(split.map(run => run.seconds ?? run.text)).toEqual(runs)
  expect(split.map(run => run.text).join("")).toBe(text)
})
