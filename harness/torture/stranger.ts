/** Somebody with another account who knows ids from copied links, and takes them while a restored server lacks them. */
import type { Store } from "../../server/store/openStore.ts"
import type { Random } from "../random.ts"

type Database = Store["db"]

const takeAs = {
  objects: `INSERT INTO objects (id, space_id, title, class_id, properties, version)
    SELECT @id, id, 'Taken', 'RootPage', '{}', 1 FROM spaces WHERE created_by = @stranger`,
  blocks: `INSERT INTO blocks (id, space_id, object_id, sort_key, part, kind, content, version)
    SELECT @id, id, home_object_id, 'a1', 'notes', 'text', '[]', 1 FROM spaces
    WHERE created_by = @stranger`,
}

/** Writes into the copy that the server is about to get, before any device can return its rows. Returns their number. */
export const takeLostIds = (
  db: Database,
  copy: Database,
  { stranger, random }: { readonly stranger: string; readonly random: Random },
): number => {
  const ids = (from: Database) =>
    from.prepare<[], string>("SELECT id FROM objects UNION SELECT id FROM blocks").pluck().all()
  const present = new Set(ids(copy))
  const taken = ids(db).filter(id => !present.has(id) && random.next() < 0.3)
  for (const id of taken) {
    copy.prepare(takeAs[random.pick(["objects", "blocks"] as const)]).run({ id, stranger })
  }
  return taken.length
}
