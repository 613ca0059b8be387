import type { TestAccount } from "../harness/testClient.ts"
import type { Store } from "../server/store/openStore.ts"
import { spacesOfUser } from "../server/store/ownRows.ts"

/** Ordinary notes for an account, written straight into the server's store. Answers their ids. */
export const seedObjects = (
  store: Store,
  { id: userId }: TestAccount,
  count: number,
): readonly string[] => {
  const [spaceId = ""] = spacesOfUser(store, userId)
  const now = new Date().toISOString()
  const ids = Array.from({ length: count }, () => crypto.randomUUID())
  store.transaction(() => {
    const version = store.nextVersion(spaceId)
    ids.forEach((id, i) => {
      store.writeRow("objects", {
        id,
        space_id: spaceId,
        title: `A note with an ordinary title, number ${i}`,
        class_id: "RootNote",
        properties: JSON.stringify({ tags: [crypto.randomUUID()], status: "open", rating: i % 5 }),
        version,
        created_at: now,
        updated_at: now,
      })
    })
  })
  return ids
}
