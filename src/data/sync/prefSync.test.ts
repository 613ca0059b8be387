import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { beforeEach, expect, test, vi } from "vitest"
import { openLocalDatabase } from "../../../harness/nodeDatabase.ts"
import { MemoryStorage } from "../../../harness/pageGlobals.ts"
import type { AccountPrefRows } from "../prefs/preference.ts"
import { metaStatements, schemaStatements } from "../schema/schemaStatements.ts"

// A new storage for each test keeps the stored owner and the list of unsynced keys from reaching
// the next one.
beforeEach(() => {
  vi.stubGlobal("localStorage", new MemoryStorage())
})

/** The rows of the account's settings. `changeElsewhere` changes them like another device. */
const createRows = () => {
  // Null is a row whose value was cleared. A missing key means no row, and only then may a pull
  // upload the local value.
  const texts = new Map<string, string | null>()
  const watchers: (() => unknown)[] = []
  const rows: AccountPrefRows & { offline: boolean } = {
    offline: false,
    // The copy is a snapshot: later saves don't show in it, so a test can hold back rows that have
    // become old.
    load: async () => new Map(texts),
    save: async (item, raw) => {
      if (rows.offline) throw new Error("offline")
      texts.set(item, raw)
    },
    watch: onChange => {
      watchers.push(onChange)
      return () => {}
    },
  }
  const changeElsewhere = async (item: string, text: string) => {
    // Goes past `save`, so it works while `offline` is set. The watcher that `startPrefSync` adds
    // returns the promise of its pull, so the pull has ended when this resolves.
    texts.set(item, text)
    for (const watcher of watchers) await watcher()
  }
  return { texts, rows, changeElsewhere }
}

/** The modules keep state, so every page loads them anew. */
const openPage = async () => {
  // Must come before the imports, which then share one new instance of `preference.ts`.
  vi.resetModules()
  const prefs = await import("../prefs/preference.ts")
  const { accountPref } = await import("../prefs/accountPrefs.ts")
  const sync = await import("./prefSync.ts")
  const text = prefs.textCodec({ parse: raw => raw ?? "default", serialize: (v: string) => v })
  const theme = accountPref("colorTheme", text)
  const font = accountPref("recentEmoji", text)
  const language = accountPref("language", text)
  const width = prefs.devicePref("plenk-os:width", text)
  const all = [theme, font, width]
  return { ...prefs, ...sync, theme, font, language, width, all }
}

test("values set before the account is known are saved to it, and dropped for another", async () => {
  const { texts, rows } = createRows()
  const first = await openPage()
  first.setPref(first.theme, "dark")
  first.setPref(first.width, "wide")
  await first.startPrefSync(rows, "ann")
  expect([...texts]).toEqual([["colorTheme", "dark"]])

  const second = await openPage()
  second.setPref(second.font, "serif")
  // Writes only the stored text. The next line marks the key, which lets a pull upload it for a
  // new owner.
  second.language.write("en")
  second.chosenBeforeSignIn.write(second.language.key)
  const others = createRows()
  others.texts.set("colorTheme", "light")
  // The stored owner is "ann", so nothing unmarked is uploaded: "dark" gives way to the row's
  // "light", and "serif" has no row and is cleared to "default". The width belongs to the device
  // and stays.
  await second.startPrefSync(others.rows, "bob")
  expect(second.all.map(pref => pref.read())).toEqual(["light", "default", "wide"])
  // Only what was chosen for them goes with them.
  const theirs = { colorTheme: "light", language: "en" }
  expect(Object.fromEntries(others.texts)).toEqual(theirs)
})

test("changes from other devices show at once only where a preference follows them", async () => {
  const { rows, changeElsewhere } = createRows()
  const page = await openPage()
  await page.startPrefSync(rows, "ann")
  const [theme, font] = [page.livePref(page.theme), page.livePref(page.font)]
  const told = vi.fn()
  page.onPrefsFollowRemote(page.all, told)
  await changeElsewhere("colorTheme", "dark")
  await changeElsewhere("recentEmoji", "serif")
  expect([theme, font].map(store => store.getState().value)).toEqual(["dark", "default"])
  expect(told).toHaveBeenCalledTimes(1)
  // The pull has stored "serif", but the page goes on with the value it had.
  expect([page.currentPref(page.font), page.font.read()]).toEqual(["default", "serif"])
})

test("a change from another device shows in every tab, though they share what is stored", async () => {
  const events = new EventTarget()
  const tell = (key: string) => events.dispatchEvent(Object.assign(new Event("storage"), { key }))
  vi.stubGlobal("localStorage", new MemoryStorage(new Map(), tell))
  vi.stubGlobal("addEventListener", events.addEventListener.bind(events))
  const { rows, changeElsewhere } = createRows()
  const tabs = [await openPage(), await openPage()]
  for (const tab of tabs) await tab.startPrefSync(rows, "ann")
  const themes = tabs.map(tab => tab.livePref(tab.theme))
  // The first tab's pull writes the shared storage. The second then finds its local text equal to
  // the row and reports no change, so it depends on the storage event.
  await changeElsewhere("colorTheme", "dark")
  expect(themes.map(store => store.getState().value)).toEqual(["dark", "dark"])
})

test("a value that could not be saved holds against older rows until the next page", async () => {
  const { texts, rows, changeElsewhere } = createRows()
  const page = await openPage()
  await page.startPrefSync(rows, "ann")
  rows.offline = true
  page.setPref(page.theme, "mine")
  await changeElsewhere("colorTheme", "old")
  expect(page.theme.read()).toBe("mine")

  rows.offline = false
  const next = await openPage()
  // Waiting values are saved before the pull, so "mine" replaces "old" in the rows before the two
  // are compared.
  await next.startPrefSync(rows, "ann")
  expect(texts.get("colorTheme")).toBe("mine")
  expect(localStorage.getItem("plenk-os:prefs-unsynced")).toBeNull()
})

test("a value set while rows are read is not overwritten by them", async () => {
  const { texts, rows } = createRows()
  const page = await openPage()
  await page.startPrefSync(rows, "ann")
  texts.set("colorTheme", "old")
  // Taken out first, or the replacement would call itself.
  const { load } = rows
  rows.load = async () => {
    const read = await load()
    page.setPref(page.theme, "new")
    // Once the save has arrived, only the changed write count tells the pull that its "old" is
    // outdated.
    await vi.waitFor(() => expect(texts.get("colorTheme")).toBe("new"))
    return read
  }
  await page.pullAccountPrefs(true)
  expect(page.theme.read()).toBe("new")
})

test("the account's rows need the user's row, and equal values upload nothing", async () => {
  const { accountPrefRows } = await openPage()
  // Imported after `openPage`, so this is the instance that `accountPrefRows` uses.
  const { setDatabaseFactory, syncDatabase } = await import("./syncDatabase.ts")
  const folder = mkdtempSync(join(tmpdir(), "morvi-prefs-"))
  setDatabaseFactory(
    ({ schema }) => openLocalDatabase({ schema, folder, name: "prefs.sqlite" }).database,
  )
  for (const sql of [...metaStatements, ...schemaStatements]) await syncDatabase.execute(sql)

  expect(await accountPrefRows.load()).toBeNull()
  await expect(accountPrefRows.save("theme", "dark")).rejects.toThrow("user not synced yet")
  await syncDatabase.execute("INSERT INTO users (id) VALUES ('ann')")
  await accountPrefRows.save("theme", "dark")
  await accountPrefRows.save("theme", "dark")
  await accountPrefRows.save("theme", null)
  await syncDatabase.execute(
    `INSERT INTO user_settings (id, user_id, key, item, value, version)
    VALUES ('x', 'ann', 'prefs', 'broken', '{', 0)`,
  )
  // The cleared value stays as null, and the row with unreadable JSON is skipped.
  expect([...(await accountPrefRows.load())!]).toEqual([["theme", null]])
  const queue = await syncDatabase.getAll<{ op: string }>("SELECT data ->> 'op' AS op FROM ps_crud")
  // The first save inserts, the equal one adds nothing, null updates, and the last PUT is the
  // broken row.
  expect(queue.map(({ op }) => op)).toEqual(["PUT", "PATCH", "PUT"])
  await syncDatabase.close()
  rmSync(folder, { recursive: true })
})
