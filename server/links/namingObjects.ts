import type { Steps } from "../fairness/groupCommit.ts"
import { perStore, type Store } from "../store/openStore.ts"

/** The number of objects that are searched at a time. */
const pieceObjects = 1000

/** In bytes. Longer properties are searched one by one, since an account can have a gigabyte of them. */
const longest = 10_000

const statements = perStore(({ db }) => ({
  endOfPiece: db
    .prepare<[string, number], number>(
      `SELECT rowid FROM objects INDEXED BY objects_space WHERE space_id = ? AND rowid > ?
       ORDER BY rowid LIMIT 1 OFFSET ${pieceObjects - 1}`,
    )
    .pluck(),
  naming: db.prepare<[string, number, number, string], { id: string; isLong: number }>(
    `SELECT id, octet_length(properties) > ${longest} AS isLong
     FROM objects INDEXED BY objects_space
     WHERE space_id = ? AND rowid > ? AND rowid <= ? AND purged_at IS NULL
       AND CASE WHEN octet_length(properties) > ${longest} THEN 1 ELSE instr(properties, ?) > 0 END`,
  ),
  isNaming: db.prepare<[string, string]>(
    "SELECT 1 FROM objects WHERE id = ? AND instr(properties, ?) > 0",
  ),
}))

/** Finds the objects of a space that have an id in their properties. */
export function* objectsNaming(store: Store, spaceId: string, wanted: string): Steps<string[]> {
  const { endOfPiece, naming, isNaming } = statements(store)
  const found: string[] = []
  let from = 0
  while (from < Number.MAX_SAFE_INTEGER) {
    yield
    const to = endOfPiece.get(spaceId, from) ?? Number.MAX_SAFE_INTEGER
    for (const { id, isLong } of naming.all(spaceId, from, to, wanted)) {
      if (isLong) yield
      if (!isLong || isNaming.get(id, wanted)) found.push(id)
    }
    from = to
  }
  return found
}
