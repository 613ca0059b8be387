/*
 * Checks the label and colour that `fileBadge` derives from a name and a type, one row per case.
 */
import { expect, test } from "vitest"
import { fileBadge } from "./FileHead.tsx"

// "table" with "text/csv" gets its colour from the type, but labels come from the extension alone,
// hence FILE.
test.each([
  ["report.final.PDF", "", "PDF", "#dc2626"],
  ["archive.tar.gz", "", "GZ", "#6b7280"],
  ["table.csv", "text/plain", "CSV", "#16a34a"],
  ["table", "text/csv", "FILE", "#16a34a"],
  ["data.jsonl", "", "JSON", "#6b7280"],
  ["song", "audio/mpeg", "FILE", "#9333ea"],
  ["trailing.", "", "FILE", "#6b7280"],
])("%s of type %j is marked %s", (name, mime, label, color) => {
  expect(fileBadge(name, mime)).toEqual({ label, color })
})
