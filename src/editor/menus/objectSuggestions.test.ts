/*
 * Checks what the lists of notes and tags offer, in which order, and that ranking keeps pace with
 * many notes. Each test fills the shared outline store, asks for suggestions, and compares the
 * rows as short strings. The store is reset before each test, while the clock of the records runs
 * on, so records made later are newer. The last test measures growth instead of rows.
 */
import { beforeEach, expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { initialOutlineState } from "#model/store/outlineState.ts"
import { outlineStore, setObjects } from "#model/store/outlineStore.ts"
import { growsTooFast } from "../../../harness/growth.ts"
import { hideMoreTypes, showMoreTypes, suggestObjects } from "./objectSuggestions.ts"
import { type SuggestItem, suggestMenuState } from "./suggestState.ts"
import { suggestTags } from "./tagSuggestions.ts"

/**
 * Every record gets a higher lastUpdated than the one before, so ties that are broken by age come
 * out the same on each run.
 */
let time = 0

const object = (
  title: string,
  { classId = classIds.concept, ...rest }: Partial<ObjectRecord> & { classId?: string } = {},
): ObjectRecord => ({
  id: title,
  title,
  objectClassId: classId,
  properties: {},
  createdAt: 0,
  lastUpdated: ++time,
  ...rest,
})

const tag = (title: string, aliases: readonly string[] = []) =>
  object(title, { classId: classIds.tag, properties: { aliases } })

beforeEach(() => outlineStore.setState(initialOutlineState))

/**
 * The alias in brackets shows that the row was found by it. The class of a new object is left out,
 * so the rows for a concept and an idea print the same text twice.
 */
const shown = (items: readonly SuggestItem[]) =>
  items.map(item => {
    if (item.kind === "object" || item.kind === "tag") {
      return item.alias ? `${item.title} (${item.alias})` : item.title
    }
    return "title" in item ? `${item.kind} ${item.title}` : item.kind
  })

test("notes: the best match first, then what lies under the typed parent, then the newest", () => {
  setObjects([
    object("Plan"),
    object("My plan"),
    object("Planning"),
    object("Work/Planet"),
    object("Roadmap", { properties: { aliases: ["Planned"] } }),
    object("Plan B", { deletedAt: 1 }),
    object("Plan template", { classId: classIds.template }),
    tag("Plan tag"),
  ])
  // The open note goes last among equals. With an empty query all five offered notes are equal,
  // which puts “Planning” at index 4 below.
  outlineStore.setState({ objectId: "Planning" })
  const found = shown(suggestObjects("plan"))
  expect(found).toEqual(["Plan", "Planning", "Roadmap (Planned)", "Work/Planet", "My plan"])
  expect(shown(suggestObjects("work/plan"))).toEqual([
    "Work/Planet",
    "newObject work/plan",
    "newObject work/plan",
    "moreTypes work/plan",
  ])
  // An alias also takes a name, so there are no rows for a new note.
  expect(shown(suggestObjects("planned"))).toEqual(["Roadmap (Planned)"])
  expect(shown(suggestObjects("new", false))).toEqual([])
  expect(shown(suggestObjects(""))[4]).toBe("Planning")
  setObjects([object("Ann’s plan"), object("Ann's plan for May")])
  // The curly and the straight apostrophe count as the same, so the older note matches in full and
  // comes first, and its name is taken.
  expect(shown(suggestObjects("ann's plan"))).toEqual(["Ann’s plan", "Ann's plan for May"])
  setObjects([object("Muller’s"), object("Müller"), object("Jürgen Müller")])
  // “muller” finds “Müller” but doesn't take its name, so a new note is still offered.
  expect(shown(suggestObjects("muller"))).toEqual([
    "Müller",
    "Muller’s",
    "Jürgen Müller",
    "newObject muller",
    "newObject muller",
    "moreTypes muller",
  ])
  setObjects([object("Okonkwo et al. 2012 – Gene flow")])
  expect(shown(suggestObjects("okonkwo 2012", false))).toHaveLength(1)
})

test("the choice of classes and back", () => {
  suggestMenuState.setState({ query: "2024", items: suggestObjects("2024") })
  showMoreTypes("2024")
  expect(suggestMenuState.getState()).toMatchObject({ moreFor: "2024", index: 0 })
  // Five types are in the menu for every title, and the year adds the period as the sixth.
  expect(suggestMenuState.getState().items).toHaveLength(6)
  hideMoreTypes()
  // No note matches, so the rows are concept, idea and then moreTypes, which has index 2 and is
  // highlighted again.
  expect(suggestMenuState.getState()).toMatchObject({ moreFor: null, index: 2 })
})

test("tags: by match, parent, recent use and how many notes carry them", () => {
  setObjects([
    tag("Travel", ["Trips"]),
    tag("Travel/Japan"),
    tag("Travel/Jazz"),
    tag("Jam"),
    tag("Ninja"),
    object("a note", { properties: { tags: ["Ninja", "Travel/Jazz"] } }),
    object("gone", { properties: { tags: ["Jam"] }, deletedAt: 1 }),
  ])
  const find = (query: string, recent: readonly string[] = []) =>
    shown(suggestTags(outlineStore.getState().objects, recent, query))
  expect(find("", ["Jam"])).toEqual(["Jam", "Ninja", "Travel/Jazz", "Travel", "Travel/Japan"])
  expect(find("ja")).toEqual(["Jam", "Ninja", "Travel/Jazz", "Travel/Japan", "newTag ja"])
  // The typed parent is an alias of “Travel”, and the new tag is put under the real title.
  expect(find("trips/ja")).toEqual(["Travel/Jazz", "Travel/Japan", "newTag Travel/ja"])
  expect(find("trips")).toEqual(["Travel (Trips)"])
})

test("four times as many notes are ranked in about four times the time", () => {
  const rank = (count: number) => {
    setObjects(Array.from({ length: count }, (_, index) => object(`Note ${index} of 一万 many`)))
    // The queries range from ones that fit every title to one that fits none, so full and empty
    // results are both timed.
    for (const query of ["", "n", "note 12", "一万", "nothing of the kind"]) suggestObjects(query)
  }
  expect(growsTooFast(rank, 20_000)).toBe(false)
})
