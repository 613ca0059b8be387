/*
 * Runs several tabs as separate module scopes over one shared storage, and follows the counters
 * and the answers between tabs as they open and close.
 */
import { expect, test } from "vitest"
import { runModules } from "../../../harness/moduleScope.ts"
import { createPageGlobals, MemoryStorage } from "../../../harness/pageGlobals.ts"

test("a tab knows of the others, and how the last one ended", async () => {
  const storage = new MemoryStorage()
  const openTab = async () => {
    const page = createPageGlobals({ url: "http://localhost", cookie: "", storage })
    const data = await runModules(page.globals)
    data.startOpenCounters()
    return { data, page }
  }
  const first = await openTab()
  expect(first.data.openCounts()).toEqual({ tabOpens: 1, deviceOpens: 1, lastClosed: "unknown" })
  const second = await openTab()
  // The first tab is still open, but its session record says closed: false, which reads as
  // unclean.
  expect(second.data.openCounts()).toEqual({ tabOpens: 1, deviceOpens: 2, lastClosed: "unclean" })
  expect(await second.data.probeOpenPeers()).toEqual({ otherTabs: 1, otherTabsOpen: 0 })
  first.data.finishOpenStages()
  expect(await second.data.probeOpenPeers()).toEqual({ otherTabs: 1, otherTabsOpen: 1 })
  ;(second.page.globals.dispatchEvent as EventTarget["dispatchEvent"])(new Event("pagehide"))
  const third = await openTab()
  expect(third.data.openCounts().lastClosed).toBe("clean")
})
