/*
 * Fills an account's space with `count` notes inside one transaction and one version number. The
 * ids are made first, so that the caller gets them in the order of writing, newest note first.
 */
import type { TestAccount } from "../harness/testClient.ts"
import type { Store } from "../server/store/openStore.ts"
import { spacesOfUser } from "../server/store/ownRows.ts"

const tenYears = 10 * 365 * 86_400_000

/** Ordinary notes of ten years for an account, written straight into the server's store. Answers their ids. */
export const seedObjects = (
  store: Store,
  { id: userId }: TestAccount,
  count: number,
): readonly string[] => {
  const [spaceId = ""] = spacesOfUser(store, userId)
  const now = Date.now()
  const ids = Array.from({ length: count }, () => crypto.randomUUID())
  store.transaction(() => {
    const version = store.nextVersion(spaceId)
    ids.forEach((id, i) => {
      // Note 0 is made now and each next one a step of tenYears / count earlier: with 20,000
      // notes, about 4.4 hours.
      const made = new Date(now - (i * tenYears) / count).toISOString()
      store.writeRow("objects", {
        id,
        space_id: spaceId,
        title: `A note with an ordinary title, number ${i}`,
        class_id: "RootNote",
        properties: JSON.stringify({ tags: [crypto.randomUUID()], status: "open", rating: i % 5 }),
        version,
        created_at: made,
        updated_at: made,
      })
    })
  })
  return ids
}
