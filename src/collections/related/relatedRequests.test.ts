/*
 * Feeds a parsed answer on into the next shown states, so that parsing and what stays after a
 * failure are checked in one run.
 */
import { expect, test } from "vitest"
import { nextRelatedShown, parseRelatedResponse } from "./relatedRequests.ts"

test("an answer keeps what is sound, and a failure keeps the last answer for the same note", () => {
  const items = [
    { objectId: "a", preview: "A" },
    { objectId: "a" },
    { objectId: "" },
    3,
    { objectId: "b" },
  ]
  const answer = parseRelatedResponse({ status: "ready", items })!
  expect(answer.items).toEqual([
    { objectId: "a", preview: "A" },
    { objectId: "b", preview: "" },
  ])
  // These give null in turn: ready without items, an unknown status despite items, and a body that
  // isn't a record.
  expect([{ status: "ready" }, { status: "x", items }, null].map(parseRelatedResponse)).toEqual(
    Array(3).fill(null),
  )
  const shown = nextRelatedShown(null, "note", answer)
  expect(nextRelatedShown(shown, "note", "busy")).toEqual({
    objectId: "note",
    answer,
    problem: "busy",
  })
  expect(nextRelatedShown(shown, "other", "busy").answer).toBeNull()
})
