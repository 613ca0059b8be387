/*
 * Runs shared settings on test devices: two devices that change the same key, two settings over
 * one key on a single device, and writes that fail, rest or overlap with a load. The tests compare
 * what `get` shows with the text that `getSetting` reads from the database. Where two devices must
 * agree, the test polls with `load`, since nothing here watches the settings.
 */
import { expect, test, vi } from "vitest"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"

const { openDevice, openDevices } = testDevices()

type Views = Readonly<Record<string, string>>

/**
 * Each call makes a setting with its own versions and its own `ready` flag, so a second call on
 * the same device starts out unread, like a page that is opened again.
 */
const viewsOf = ({ data }: TestClient, options: { delay?: number; keepsUnsaved?: true } = {}) =>
  data.sharedSetting<Views>({
    key: "views",
    scope: "space",
    parse: text => (parseJsonText(text) ?? {}) as Views,
    ...options,
  })

const storedViews = async ({ data }: TestClient) =>
  parseJsonText((await data.dataStore.getSetting({ key: "views", scope: "space" })).value)

/**
 * The trigger aborts each insert into the table, so that saving a setting fails until the trigger
 * is dropped.
 */
const breakSettings = ({ data }: TestClient) =>
  data.syncDatabase.execute(
    `CREATE TEMP TRIGGER no_settings BEFORE INSERT ON main.space_settings
    BEGIN SELECT RAISE(ABORT, 'disk I/O error'); END`,
  )

const mendSettings = ({ data }: TestClient) => data.syncDatabase.execute("DROP TRIGGER no_settings")

test("two devices change different parts, and both changes hold on both", async () => {
  const devices = await openDevices()
  const [a, b] = devices.map(device => viewsOf(device)) as [Setting, Setting]
  await Promise.all([a.load(), b.load()])
  // Both start from the loaded {}, so each write differs from what its device had seen in one
  // entry only. That is what lets the two entries stand side by side.
  await Promise.all([a.set({ notes: "list" }), b.set({ tag: "board" })])
  await vi.waitFor(async () => {
    await Promise.all([a.load(), b.load()])
    expect([a.get(), b.get()]).toEqual(Array(2).fill({ notes: "list", tag: "board" }))
  }, 5000)
})

type Setting = ReturnType<typeof viewsOf>

test("what is changed before or while the stored value is read keeps the change, and the rest stays", async () => {
  const device = await openDevice()
  const before = viewsOf(device)
  await before.load()
  await before.set({ notes: "list", tag: "list" })

  const setting = viewsOf(device)
  await setting.set({ notes: "board" })
  // Nothing was loaded yet, so `write` returned early and the database still has both lists.
  expect(await storedViews(device)).toEqual(before.get())
  const loading = setting.load()
  // This replaces "board" while the read is under way. `load` sees a newer version, drops the
  // answer and reads again, then writes { notes: "table" } against the {} it started from. As
  // `tag` is in neither of the two, the stored one stays.
  await setting.set({ notes: "table" })
  await loading
  expect(setting.get()).toEqual({ notes: "table", tag: "list" })
  expect(await storedViews(device)).toEqual(setting.get())
})

test("a value that could not be saved is taken back, unless a later one has it", async () => {
  const device = await openDevice()
  const setting = viewsOf(device)
  await setting.load()
  await breakSettings(device)
  await setting.set({ notes: "list" })
  // The failed version was still the latest, so the setting went back to the one before it, {}.
  expect(setting.get()).toEqual({})
  expect(device.data.outlineStore.getState().saveState).toBe("error")

  const first = setting.set({ notes: "list" })
  const mended = mendSettings(device)
  // Set while the first write is under way, so a failure of that write no longer takes anything
  // back. What was seen is worked out when the second write has its turn: with the first one
  // failed it is {}, not { notes: "list" }, so `notes` is written along with `tag`.
  const second = setting.set({ ...setting.get(), tag: "board" })
  await Promise.all([first, mended, second])
  expect(await storedViews(device)).toEqual({ notes: "list", tag: "board" })
})

test("quick changes are written once they rest, also by a page that closes, and don't fall back", async () => {
  const device = await openDevice()
  const setting = viewsOf(device, { delay: 50, keepsUnsaved: true })
  await setting.load()
  const write = vi.spyOn(device.data.dataStore, "setSetting")
  for (const notes of ["a", "b", "c"]) void setting.set({ notes })
  const loading = setting.load()
  // The load above keeps pausing while a value waits to be written, so it reads only after "d" was
  // sent. Each change restarts the 50 ms, which leaves a single write for all four.
  void setting.set({ notes: "d" })
  await loading
  expect(setting.get()).toEqual({ notes: "d" })
  expect(write).toHaveBeenCalledTimes(1)
  expect(await storedViews(device)).toEqual({ notes: "d" })
})

test("a theme that this version cannot read stays stored", async () => {
  const device = await openDevice()
  const themes = [
    { id: "new", api: 2 },
    { id: "a", api: 1 },
  ]
  const setting = { key: "userThemes", scope: "user" } as const
  await device.data.dataStore.setSetting({ ...setting, value: JSON.stringify(themes) })
  const known = device.data.sharedSetting({
    ...setting,
    parse: text => ((parseJsonText(text) ?? []) as typeof themes).filter(theme => theme.api === 1),
  })
  // The parsed value is only [a], and that is what the next write gives as seen. The theme "new"
  // is missing both there and in the value that is set, so its absence doesn't count as a
  // deletion.
  await known.load()
  await known.set([{ id: "a", api: 1, name: "Other" } as never])
  const { value } = await device.data.dataStore.getSetting(setting)
  expect(parseJsonText(value)).toEqual([themes[0], { id: "a", api: 1, name: "Other" }])
})

test("themes that are made before the account's own are read go behind them on every device", async () => {
  const devices = await openDevices()
  const open = ({ data }: TestClient) =>
    data.sharedSetting({
      key: "userThemes",
      scope: "user",
      parse: text => (parseJsonText(text) ?? []) as readonly { id: string }[],
    })
  const add = async (themes: ReturnType<typeof open>, ...ids: string[]) => {
    // One write for each id, each built on what the setting shows at that moment.
    for (const id of ids) await themes.set([...themes.get(), { id }])
  }
  const [laptop, phone] = devices.map(open) as [ReturnType<typeof open>, ReturnType<typeof open>]
  const bothShow = (...ids: string[]) =>
    vi.waitFor(async () => {
      // On the phone, the first of these loads is also what lets its waiting themes be written.
      await Promise.all([laptop.load(), phone.load()])
      const shown = [laptop, phone].map(themes => themes.get().map(({ id }) => id))
      expect(shown).toEqual([ids, ids])
    }, 5000)
  await laptop.load()
  await add(laptop, "z", "y")
  const received = () => devices[1].data.dataStore.getSetting({ key: "userThemes", scope: "user" })
  // Waits for the phone's database without loading the phone's setting, which must still be unread
  // when it adds its own themes.
  await vi.waitFor(async () => expect((await received()).value).toContain("y"), 5000)

  await add(phone, "b", "a")
  await bothShow("z", "y", "b", "a")
  await add(laptop, "x")
  await bothShow("z", "y", "b", "a", "x")
})
