import type { BrowserContext } from "playwright-core"
import type { InlineContent } from "#model/content/inlineContent.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import { createAccount } from "../harness/testClient.ts"
import { updateRefs } from "../server/links/blockRefs.ts"
import { spacesOfUser } from "../server/store/ownRows.ts"
import type { TestApp } from "./browser.ts"

export interface SeededNote {
  readonly title: string
  readonly classId?: string
  readonly properties?: Readonly<Record<string, unknown>>
  /** The lines of the note: a text, or a link to the note with this title. */
  readonly lines?: readonly (string | { readonly to: string })[]
}

export interface SeededDevice {
  readonly device: BrowserContext
  /** The ids of the notes by their titles. */
  readonly ids: Readonly<Record<string, string>>
}

/** Creates the account with these notes on the server, and answers their ids by their titles. */
export const seedNotes = async (
  app: TestApp,
  name: string,
  notes: readonly SeededNote[],
  classes: readonly ClassDefinition[] = [],
): Promise<SeededDevice["ids"]> => {
  const { store } = app.server
  if (!store) throw new Error("notes can be seeded only while the server runs in this process")
  const account = await createAccount(app.server, name)
  const [spaceId = ""] = spacesOfUser(store, account.id)
  const ids = Object.fromEntries(notes.map(({ title }) => [title, crypto.randomUUID()]))
  const now = new Date().toISOString()
  const contentOf = (line: string | { readonly to: string }): InlineContent =>
    typeof line === "string"
      ? [{ type: "text", text: line }]
      : [{ type: "wikiLink", attrs: { id: ids[line.to]! } }]
  store.transaction(() => {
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
        updateRefs(store, undefined, block)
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
