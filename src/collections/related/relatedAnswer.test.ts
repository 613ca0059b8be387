/*
 * Feeds mixed server data to the parser, then passes its result through a success and two
 * failures.
 */
import { expect, test } from "vitest"
import { nextShown, parseRelatedAnswer } from "./relatedAnswer.ts"

test("an answer keeps what is sound, and a failure keeps the last answer for the same note", () => {
  const items = [
    { objectId: "a", preview: "A" },
    { objectId: "a" },
    { objectId: "" },
    3,
    { objectId: "b" },
  ]
  const answer = parseRelatedAnswer({ status: "ready", items })!
  expect(answer.items).toEqual([
    { objectId: "a", preview: "A" },
    { objectId: "b", preview: "" },
  ])
  // A ready answer without a list of items counts as no answer, not as an empty one.
  expect([{ status: "ready" }, { status: "x", items }, null].map(parseRelatedAnswer)).toEqual(
    Array(3).fill(null),
  )
  const shown = nextShown(null, "note", answer)
  expect(nextShown(shown, "note", "busy")).toEqual({ objectId: "note", answer, problem: "busy" })
  expect(nextShown(shown, "other", "busy").answer).toBeNull()
})
