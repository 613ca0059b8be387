/*
 * Checks the order of row changes across both halves of a split upload.
 */
import { expect, test } from "vitest"
import { inHalves, type UploadOp } from "./uploadPieces.ts"

const change = (op: string, id: string, parent: string | null = null): UploadOp => ({
  op,
  table: "blocks",
  id,
  data: op === "DELETE" ? {} : { parent_id: parent },
})

test("pieces bring lines before those under them, and take away only what stays away", () => {
  const ops = [
    change("DELETE", "gone"),
    change("PUT", "under", "back"),
    change("DELETE", "back"),
    change("PUT", "back"),
  ]
  // The deletion of `back` isn't its last change, so it stays at depth 1, before the PUT; `under`
  // has depth 2.
  const sent = inHalves(ops).flat()
  expect(sent.map(({ op, id }) => `${op} ${id}`)).toEqual([
    "DELETE back",
    "PUT back",
    "PUT under",
    "DELETE gone",
  ])
})
