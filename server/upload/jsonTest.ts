import { measureJson } from "../fairness/jsonSize.ts"
import type { Store } from "../store/openStore.ts"
import type { JsonTest } from "./checkRowOp.ts"

/** Of one row. A table of the largest size or a long text in many colours has some thousand. */
const mostValues = 500_000

export const createJsonTest = ({ db }: Pick<Store, "db">): JsonTest => {
  const isValid = db.prepare<[string], number>("SELECT json_valid(?)").pluck()
  return text =>
    (text.length < mostValues || measureJson(mostValues, Infinity).add(Buffer.from(text))) &&
    isValid.get(text) === 1
}
