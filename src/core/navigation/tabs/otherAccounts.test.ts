/*
 * Runs one device through a change of account against a test server: the first account leaves tabs
 * and scroll positions, the reset clears them, and a second account opens on the same storage.
 */
import { expect, test, vi } from "vitest"
import { createAccount, openClient } from "../../../../harness/testClient.ts"
import { startTestServer } from "../../../../harness/testServer.ts"
import { routeKey } from "../routes/routes.ts"

test("the next account on a device sees no tabs of the one before", async () => {
  const server = await startTestServer()
  const page = await openClient(server, await createAccount(server, "Gus"))
  const storedIn = (key: string) => page.data.safeLocalStorage()?.getItem(`plenk-os:${key}`)
  const stored = () => storedIn("main-tabs")
  page.data.openMainTab(routeKey("/search?q=hidden"))
  page.data.saveTabPosition("main:/search?q=hidden", 80)
  expect(stored()).toContain("hidden")
  // Unlike the tab list, the positions may reach storage a little later, so the test waits;
  // otherwise the reset would have nothing to remove.
  await vi.waitFor(() => expect(storedIn("tab-positions")).toContain("hidden"))

  await page.data.resetSyncDatabase()
  expect(page.data.mainTabsStore.getState().tabs).toEqual([])
  expect(storedIn("tab-positions")).toBeNull()
  // The page of the old account may still follow its address.
  page.data.openMainTab(routeKey("/search?q=hidden"))
  // After the reset, a late change of the tabs must not reach storage, where the next account
  // would read it.
  expect(stored()).not.toContain("hidden")

  page.kill()
  const next = await page.reopen({ account: await createAccount(server, "Hal") })
  next.data.openMainTab(routeKey("/tasks"))
  // Storing works again once the next account has opened.
  expect(stored()).toContain("/tasks")
  await next.close()
  await server.close()
})
