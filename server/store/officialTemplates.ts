import { headingSpec } from "#model/blocks/blockSpecs.ts"
import type { Language } from "#model/i18n/languages.ts"
import { partTemplates } from "#model/objects/templateKeys.ts"
import type { Store } from "./openStore.ts"

type Part = keyof typeof partTemplates
type Skeletons = Partial<typeof partTemplates>

/** What parts begin with for an account in another language, where that differs. */
const skeletonsIn: Readonly<Record<Language, Skeletons>> = {
  "zh-CN": {},
  "zh-TW": {
    agency: [
      headingSpec("h2", "概念層：概念性理解"),
      headingSpec("h2", "操作層：agent 消除操作門檻"),
      headingSpec("h2", "思想層：idea、判斷、決策、行動"),
    ],
  },
  en: {
    agency: [
      headingSpec("h2", "Concepts: what it is about"),
      headingSpec("h2", "Operations: what agents can take over"),
      headingSpec("h2", "Thinking: ideas, judgements, decisions, actions"),
    ],
  },
}

/** Those of a user come after everyone's and hold in their place. */
const writeSkeletons = (store: Store, skeletons: Skeletons, userId: string | null): void => {
  Object.entries(skeletons).forEach(([part, specs], index) => {
    const id = `skeleton:${part as Part}${userId === null ? "" : `:${userId}`}`
    const blocks = JSON.stringify(specs)
    if (store.readRow("official_templates", id)?.blocks === blocks) return
    store.writeRow("official_templates", {
      id,
      user_id: userId,
      kind: "part_skeleton",
      name: part,
      scopes: "[]",
      blocks,
      sort: userId === null ? index : 100 + index,
      version: store.nextVersion("official_templates"),
      updated_at: new Date().toISOString(),
    })
  })
}

/** Writes the templates that every account has, where they are missing or differ. */
export const installOfficialTemplates = (store: Store): void =>
  writeSkeletons(store, partTemplates, null)

/** To be called for a new account. What parts begin with doesn't change later. */
export const installOwnTemplates = (store: Store, userId: string, language: Language): void =>
  writeSkeletons(store, skeletonsIn[language], userId)
