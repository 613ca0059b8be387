import { partTemplates } from "#model/objects/templateKeys.ts"
import type { Store } from "./openStore.ts"

/** Writes the templates that every account has, where they are missing or differ. */
export const installOfficialTemplates = (store: Store): void => {
  Object.entries(partTemplates).forEach(([part, specs], sort) => {
    const id = `skeleton:${part}`
    const blocks = JSON.stringify(specs)
    if (store.readRow("official_templates", id)?.blocks === blocks) return
    store.writeRow("official_templates", {
      id,
      kind: "part_skeleton",
      name: part,
      scopes: "[]",
      blocks,
      sort,
      version: store.nextVersion("official_templates"),
      updated_at: new Date().toISOString(),
    })
  })
}
