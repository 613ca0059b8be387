import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"

/** A note for tests, named after its id. */
export const newNote = (id: string, change: Partial<ObjectRecord> = {}): ObjectRecord => ({
  id,
  title: id,
  objectClassId: classIds.page,
  properties: {},
  createdAt: 0,
  lastUpdated: 0,
  ...change,
})
