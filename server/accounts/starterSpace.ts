import { randomUUID } from "node:crypto"
import type { Language } from "#model/i18n/languages.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { installOwnTemplates } from "../store/officialTemplates.ts"
import type { Store } from "../store/openStore.ts"
import { type Texts, textIn } from "./accountLanguage.ts"

const homeTitle: Texts = ["首页", "首頁", "Home"]

/** Whether the home note still has the title that the server gave it. */
export const isDefaultHomeTitle = (title: unknown): boolean =>
  homeTitle.some(usual => usual === title)

/**
 * Creates the first rows of an account: its user, its templates, a space with an empty home note, and
 * settings that fold the property tables.
 */
export const createStarterSpace = (
  store: Store,
  account: { readonly id: string; readonly name: string },
  language: Language,
): void => {
  const now = new Date().toISOString()
  const [spaceId, homeId] = [randomUUID(), randomUUID()]
  const version = store.nextVersion(spaceId)
  const stamps = { version, created_at: now, updated_at: now }
  store.writeRow("users", { id: account.id, display_name: account.name })
  installOwnTemplates(store, account.id, language)
  store.writeRow("spaces", {
    id: spaceId,
    name: account.name,
    home_object_id: homeId,
    created_by: account.id,
    created_at: now,
  })
  store.writeRow("objects", {
    id: homeId,
    space_id: spaceId,
    title: textIn(language)(homeTitle),
    class_id: "RootPage",
    properties: "{}",
    ...stamps,
  })
  // In the form in which devices save it. Properties are folded, so that notes begin with their text.
  const editor = JSON.stringify({
    propertiesCollapsed: true,
    wide: false,
    linkStyle: "chip",
    agencyCollapsed: false,
  })
  store.writeRow("user_settings", {
    id: randomUUID(),
    user_id: account.id,
    key: "prefs",
    item: "editor",
    value: JSON.stringify(editor),
    version: store.nextVersion(account.id),
    updated_at: now,
  })
  // Whoever only gives a title gets a concept. It begins empty, and offers its template below the first line.
  store.writeRow("space_settings", {
    id: randomUUID(),
    space_id: spaceId,
    key: "defaultTemplates",
    item: classIds.concept,
    value: JSON.stringify("blank"),
    version,
    updated_at: now,
  })
  store.writeRow("blocks", {
    id: randomUUID(),
    space_id: spaceId,
    object_id: homeId,
    sort_key: "a0",
    part: "notes",
    kind: "text",
    content: "[]",
    ...stamps,
  })
}
