import { outlineStore } from "#model/store/outlineStore.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { objectFromRow } from "../rows/rowMappers.ts"
import { pendingCreations } from "../saving/creations.ts"
import { dataStore } from "../store/dataStore.ts"
import { idList, inIds, readObjectRows } from "../store/rowReads.ts"

/** What tells a row from its next version, by object id, when the store last agreed with it. */
const seenStamps = new Map<string, string>()

const stampQuery = `SELECT id, ifnull(version, '') || ' ' || ifnull(updated_at, '') AS stamp
  FROM objects`

/** Brings the store's records up to date. What this page changes meanwhile is newer and stays. */
export const refreshObjects = async (): Promise<void> => {
  const before = outlineStore.getState().objects
  const { rows: stamps } = await dataStore.queryRows<{ id: string; stamp: string }>({
    sql: stampQuery,
  })
  const stampOf = new Map(stamps.map(({ id, stamp }) => [id, stamp]))
  const changed = [...stampOf.keys()].filter(id => seenStamps.get(id) !== stampOf.get(id))
  const rows = changed.length ? await readObjectRows(`WHERE id ${inIds}`, [idList(changed)]) : []

  const { objects } = outlineStore.getState()
  const isNewerHere = (id: string) => pendingCreations.has(id) || objects.get(id) !== before.get(id)
  const next = objects.edit()
  for (const row of rows) {
    if (isNewerHere(row.id)) continue
    const record = objectFromRow(row)
    if (!sameValue(objects.get(row.id), record)) next.set(row.id, record)
    seenStamps.set(row.id, stampOf.get(row.id)!)
  }
  for (const id of objects.keys()) {
    if (stampOf.has(id) || isNewerHere(id)) continue
    next.delete(id)
    seenStamps.delete(id)
  }
  outlineStore.setState({ objects: next.finish() })
}
