/** Records what a device uploads, and what the server answers. */
import type { PageOptions } from "../testClient.ts"
import { type WordLives, wordsIn } from "./wordLives.ts"

/** A change that the server didn't accept as it was. */
export interface Refusal {
  readonly operationId: string
  readonly id: string
  readonly status: string
}

interface UploadedChange {
  readonly table: string
  readonly data?: Readonly<Record<string, unknown>> & {
    readonly __before?: Readonly<Record<string, string>>
  }
}

const propertyIds = (definition: unknown): string[] =>
  JSON.parse(String(definition ?? "{}")).properties?.map(({ id }: { id: string }) => id) ?? []

/** The values that notes had for the properties which these changes delete. */
const wordsOfDeletedProperties = (ops: readonly UploadedChange[]): string[] => {
  const deleted = ops.flatMap(({ table, data }) => {
    if (table !== "object_classes" || !data?.definition) return []
    const kept = propertyIds(data.definition)
    return propertyIds(data.__before?.definition).filter(id => !kept.includes(id))
  })
  return ops.flatMap(({ table, data }) => {
    if (table !== "objects" || !data?.properties) return []
    const before = JSON.parse(data.__before?.properties ?? "{}")
    return wordsIn(JSON.stringify(deleted.map(id => before[id])))
  })
}

interface UploadRecords {
  readonly lives: WordLives
  readonly refusals: Refusal[]
  /** Words that were written or moved since the last restore. */
  readonly written: Set<string>
}

/** The transactions of a request that were answered, with their answers. */
const answered = (request: string, answer: string) => {
  const { more = [], moreOps = [], ...first } = JSON.parse(request)
  const { more: answers = [], ...firstAnswer } = JSON.parse(answer)
  let at = 0
  const others = more.map(({ count, ...upload }: { count: number }) => ({
    ...upload,
    ops: moreOps.slice(at, (at += count)),
  }))
  return [first, ...others]
    .slice(0, answers.length + 1)
    .map((upload, index) => ({ ...upload, ...[firstAnswer, ...answers][index] }))
}

export const watchUploads = (name: string, records: UploadRecords): PageOptions["onUpload"] => {
  const record = recordUpload(name, records)
  return (request, answer) => {
    for (const upload of answered(request, answer)) record(upload)
  }
}

const recordUpload =
  (name: string, { lives, refusals, written }: UploadRecords) =>
  ({
    ops,
    operationId: sentAs,
    results,
    taken = [],
    clientId,
  }: ReturnType<typeof answered>[number]) => {
    const operationId = clientId ? sentAs.replace(/^[^:]+/, clientId) : sentAs
    const lines = taken.map((row: { id: string }) => row.id)
    // Another tab may have added a value after the user has looked.
    const applied = (_: unknown, index: number) => results[index]?.status === "applied"
    const deleted = wordsOfDeletedProperties(ops.filter(applied))
    if (deleted.length) lives.letGo(deleted, `${name} has deleted the property`)
    for (const [index, { op, table, id, data }] of ops.entries()) {
      const notYet = { status: lines.includes(id) ? "taken by others" : "not yet" }
      const { status, reason = "" } = results[index] ?? notYet
      const { __before: before = {}, base_version: version, ...values } = data
      const [old, words] = [before, values].map(each => wordsIn(JSON.stringify(each)).join(" "))
      // Rows that are sent again to a restored server have a negative number.
      if (!/:-\d+$/.test(operationId)) for (const word of wordsIn(words!)) written.add(word)
      const place = table === "object_classes" ? (values.class_id ?? before.class_id ?? id) : id
      const what = `${op} ${table} ${place.slice(0, 8)} (${Object.keys(values).join(" ")})`
      const texts = `from version ${version}, ${old || "no word"} → ${words || "no word"}`
      lives.report(`${name} uploaded ${what} ${texts} as ${operationId}: ${status} ${reason}`)
      // A property may have been added to the class at the moment of its deletion.
      if (op === "DELETE" && table === "object_classes" && status === "applied") {
        lives.letGo(wordsIn(JSON.stringify(before)), `${name} deletes the class`)
      }
      if (["conflict", "rejected"].includes(status)) refusals.push({ operationId, id, status })
    }
  }
