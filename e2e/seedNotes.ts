import type { BrowserContext, Page } from "playwright-core"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import { createAccount } from "../harness/testClient.ts"
import { finish } from "../server/fairness/groupCommit.ts"
import { updateRefs } from "../server/links/blockRefs.ts"
import type { Store } from "../server/store/openStore.ts"
import { spacesOfUser } from "../server/store/ownRows.ts"
import { goTo, openNote, outline, showPlace, type TestApp, waitUntilSaved } from "./browser.ts"

/** A text, or a link to the note with this title. */
type SeededText = string | { readonly to: string }

export interface SeededNote {
  readonly title: string
  readonly classId?: string
  readonly properties?: Readonly<Record<string, unknown>>
  readonly lines?: readonly (SeededText | readonly SeededText[])[]
}

export interface SeededDevice {
  readonly device: BrowserContext
  /** The ids of the notes by their titles. */
  readonly ids: Readonly<Record<string, string>>
}

/** Of an account, except its home note and its days, which devices create anew. */
const removeNotes = (store: Store, spaceId: string) => {
  const ids = store.db
    .prepare<[string, string], string>(
      `SELECT objects.id FROM objects JOIN spaces ON spaces.id = space_id
       WHERE space_id = ? AND class_id <> ? AND objects.id <> home_object_id AND purged_at IS NULL`,
    )
    .pluck()
    .all(spaceId, classIds.dailyNote)
  for (const id of ids) {
    const version = store.nextVersion(spaceId)
    const purged_at = new Date().toISOString()
    store.writeRow("objects", { ...store.readRow("objects", id)!, version, purged_at })
  }
}

/**
 * Creates the account with these notes on the server, and returns their ids by their titles. With
 * `inPlace`, they take the place of those that the account has.
 */
export const seedNotes = async (
  app: TestApp,
  name: string,
  notes: readonly SeededNote[],
  classes: readonly ClassDefinition[] = [],
  inPlace = false,
): Promise<SeededDevice["ids"]> => {
  const { store } = app.server
  if (!store) throw new Error("notes can be seeded only while the server runs in this process")
  const account = await createAccount(app.server, name)
  const [spaceId = ""] = spacesOfUser(store, account.id)
  const ids = Object.fromEntries(notes.map(({ title }) => [title, crypto.randomUUID()]))
  const now = new Date().toISOString()
  const contentOf = (line: SeededText | readonly SeededText[]): InlineContent =>
    [line]
      .flat()
      .map(text =>
        typeof text === "string"
          ? { type: "text", text }
          : { type: "wikiLink", attrs: { id: ids[text.to]! } },
      )
  store.transaction(() => {
    if (inPlace) removeNotes(store, spaceId)
    const shared = {
      space_id: spaceId,
      version: store.nextVersion(spaceId),
      created_at: now,
      updated_at: now,
    }
    for (const definition of classes) {
      store.writeRow("object_classes", {
        id: crypto.randomUUID(),
        space_id: spaceId,
        class_id: definition.id,
        definition: JSON.stringify(definition),
        version: shared.version,
        updated_at: now,
      })
    }
    for (const { title, classId = "RootPage", properties = {}, lines = ["A line"] } of notes) {
      const id = ids[title]!
      store.writeRow("objects", {
        id,
        title,
        class_id: classId,
        properties: JSON.stringify(properties),
        ...shared,
      })
      lines.forEach((line, index) => {
        const block = {
          id: crypto.randomUUID(),
          object_id: id,
          sort_key: `a${1000 + index}`,
          part: "notes",
          content: JSON.stringify(contentOf(line)),
          ...shared,
        }
        store.writeRow("blocks", block)
        finish(updateRefs(store, undefined, block))
      })
    }
  })
  return ids
}

/** A new device of a new account that has these notes on the server. */
export const openWithNotes = async (
  app: TestApp,
  name: string,
  notes: readonly SeededNote[],
  options?: Parameters<TestApp["openDevice"]>[1],
  classes?: readonly ClassDefinition[],
): Promise<SeededDevice> => {
  const ids = await seedNotes(app, name, notes, classes)
  return { device: await app.openDevice(name, options), ids }
}

interface SharedDevice extends SeededDevice {
  /** The name of the account. */
  readonly name: string
  readonly page: Page
}

interface NotesState {
  readonly objects: ReadonlyMap<string, unknown>
}

/** Waits until notes that were seeded for an open page have reached it. */
export const waitForNotes = async (page: Page, ids: SeededDevice["ids"]): Promise<void> => {
  await page.waitForFunction(added => {
    const { __outline } = globalThis as unknown as { __outline: { getState(): NotesState } }
    return added.every(id => __outline.getState().objects.has(id))
  }, Object.values(ids))
}

/**
 * For tests that need no new device: the function shows the notes on a page that the tests of a file
 * share, where they take the place of those of the test before.
 */
export const shareDevice = (
  app: () => TestApp,
  options: Parameters<TestApp["openDevice"]>[1] = {},
): ((notes: readonly SeededNote[], first?: string) => Promise<SharedDevice>) => {
  let shared: SharedDevice | undefined

  const openNew = async (notes: readonly SeededNote[], first: string): Promise<SharedDevice> => {
    const name = `Shared ${crypto.randomUUID().slice(0, 8)}`
    const { device, ids } = await openWithNotes(app(), name, notes, { ...options, isShared: true })
    device.once("close", () => {
      shared = undefined
    })
    return { name, device, ids, page: await openNote(device, ids[first]) }
  }

  const replaceNotes = async (
    last: SharedDevice,
    notes: readonly SeededNote[],
    first: string,
  ): Promise<SharedDevice> => {
    const { name, device } = last
    // A test may have closed the page and opened another one.
    const page = last.page.isClosed() ? device.pages().at(-1)! : last.page
    await page.unrouteAll()
    await page.setViewportSize(options.viewport ?? { width: 1280, height: 720 })
    await goTo(page, "/journal")
    await waitUntilSaved(page)
    const ids = await seedNotes(app(), name, notes, [], true)
    await waitForNotes(page, ids)
    const closePanel = page
      .locator("[data-right-panel]")
      .getByRole("button", { name: "Close the right panel" })
    if (await closePanel.count()) await closePanel.click()
    // Otherwise a test could find its words in the note before.
    await showPlace(page, `/o/${ids[first]}`)
    return { ...last, page, ids }
  }

  return async (notes, first = notes[0]!.title) => {
    const shown = await (shared ? replaceNotes(shared, notes, first) : openNew(notes, first))
    shared = shown
    await shown.page.locator(`${outline} [data-block-text]:not(:empty)`).first().waitFor()
    return shown
  }
}

/** Like `shareDevice`, with a second device of the account that shows the same note. */
export const shareTwoDevices = (
  app: () => TestApp,
  options: Parameters<TestApp["openDevice"]>[1] = {},
) => {
  type Opened = Pick<SharedDevice, "name" | "device" | "page">
  const showNotes = shareDevice(app, options)
  let other: Opened | undefined

  return async (notes: readonly SeededNote[]): Promise<readonly [Opened, Opened]> => {
    const first = await showNotes(notes)
    const { name, ids } = first
    const id = ids[notes[0]!.title]
    if (other?.name === name) {
      await waitForNotes(other.page, ids)
      await showPlace(other.page, `/o/${id}`)
    } else {
      await other?.device.close()
      const device = await app().openDevice(name, { ...options, isShared: true })
      other = { name, device, page: await openNote(device, id) }
    }
    await other.page.locator(`${outline} [data-block-text]:not(:empty)`).first().waitFor()
    return [first, other]
  }
}
