/** The templates and headings with which notes begin, written for every account in its language. */
import { headingSpec } from "#model/blocks/blockSpecs.ts"
import type { Language } from "#model/i18n/languages.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { partTemplates, periodTemplateKey } from "#model/objects/templateKeys.ts"
import { type Texts, textIn } from "../accounts/accountLanguage.ts"
import { ownRowId } from "./buckets.ts"
import type { Store } from "./openStore.ts"

interface PageTemplate {
  readonly id: string
  /** The template key of the notes that can begin with it. */
  readonly scope: string
  readonly name: Texts
  readonly headings: readonly Texts[]
}

/** Daily notes have no template, or the calendar would show every day as written. */
const pageTemplates: readonly PageTemplate[] = [
  {
    id: "concept",
    scope: classIds.concept,
    name: ["概念笔记", "概念筆記", "Concept note"],
    headings: [
      ["用自己的话说", "用自己的話說", "In my own words"],
      ["一个例子", "一個例子", "An example"],
      ["由此想到", "由此想到", "What it leads to"],
    ],
  },
  {
    id: "okr",
    scope: classIds.okr,
    name: ["目标与关键结果", "目標與關鍵結果", "Objective and key results"],
    headings: [
      ["为什么是现在", "為什麼是現在", "Why now"],
      ["关键结果", "關鍵結果", "Key results"],
      ["学到了什么", "學到了什麼", "What I learned"],
    ],
  },
  {
    id: "week",
    scope: periodTemplateKey("week"),
    name: ["周记", "週記", "Week note"],
    headings: [
      ["这周最重要的事", "這週最重要的事", "What matters this week"],
      ["值得记住的", "值得記住的", "Worth remembering"],
      ["留给下周", "留給下週", "For next week"],
    ],
  },
  {
    id: "month",
    scope: periodTemplateKey("month"),
    name: ["月记", "月記", "Month note"],
    headings: [
      ["这个月想做到", "這個月想做到", "What I want from this month"],
      ["进展与收获", "進展與收穫", "What came of it"],
      ["下个月要改变的", "下個月要改變的", "What to change next month"],
    ],
  },
]

type Part = keyof typeof partTemplates
type Skeletons = Partial<typeof partTemplates>

/** The headings with which a note's parts begin in other languages. Missing parts are the same in all. */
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

interface TemplateValues {
  readonly user_id: string | null
  readonly kind: "template" | "part_skeleton"
  readonly name: string
  readonly scopes: string
  readonly blocks: string
  readonly sort: number
}

const writeTemplate = (store: Store, id: string, values: TemplateValues): void => {
  const stored = store.readRow("official_templates", id)
  if (stored && Object.entries(values).every(([column, value]) => stored[column] === value)) return
  store.writeRow("official_templates", {
    id,
    ...values,
    version: store.nextVersion("official_templates"),
    updated_at: new Date().toISOString(),
  })
}

/**
 * Writes the headings of parts for one user, or for everyone (null). A user's own are sorted behind those
 * for everyone, and devices prefer them.
 */
const writeSkeletons = (store: Store, skeletons: Skeletons, userId: string | null): void => {
  Object.entries(skeletons).forEach(([part, specs], index) => {
    const id = `skeleton:${part as Part}`
    writeTemplate(store, userId === null ? id : ownRowId(id, userId), {
      user_id: userId,
      kind: "part_skeleton",
      name: part,
      scopes: "[]",
      blocks: JSON.stringify(specs),
      sort: userId === null ? index : 100 + index,
    })
  })
}

/** Writes the headings for everyone, if they are missing or have changed. */
export const installOfficialTemplates = (store: Store): void =>
  writeSkeletons(store, partTemplates, null)

/** Writes the templates of an account. To be called when the application opens or the language changes. */
export const offerTemplates = (store: Store, userId: string, language: Language): void => {
  const text = textIn(language)
  pageTemplates.forEach(({ id, scope, name, headings }, index) => {
    writeTemplate(store, ownRowId(`template:${id}`, userId), {
      user_id: userId,
      kind: "template",
      name: text(name),
      scopes: JSON.stringify([scope]),
      blocks: JSON.stringify(headings.map(heading => headingSpec("h2", text(heading)))),
      sort: 200 + index,
    })
  })
}

/** Must be called for a new account. Its headings of parts stay as they are when the language changes. */
export const installOwnTemplates = (store: Store, userId: string, language: Language): void => {
  writeSkeletons(store, skeletonsIn[language], userId)
  offerTemplates(store, userId, language)
}
