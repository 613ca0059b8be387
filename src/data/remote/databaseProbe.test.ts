/*
 * Checks that a device's database is refused to another account while it has an owner, and is open
 * to it after the reset.
 */
import { expect, test } from "vitest"
import { testDevices } from "../../../harness/testDevices.ts"

const { openDevice } = testDevices()

test("a database serves its owner, and after the sign-out nobody finds anything of theirs", async () => {
  const { data } = await openDevice()
  const serves = (userId: string) =>
    data.canDatabaseServeAccount(data.databaseProbe, userId, () => 0)
  const owner = data.currentUserId()
  expect([await serves(owner), await serves("someone else")]).toEqual([true, false])

  // The notice names something of the owner's, so the reset has to clear it too.
  data.addNotices([{ code: "cloud.renamed", params: { v0: "A private title" }, at: Date.now() }])
  await data.resetSyncDatabase()
  expect(data.noticeStore.getState().items).toEqual([])
  expect(await serves("someone else")).toBe(true)
})
