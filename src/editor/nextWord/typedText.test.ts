/*
 * Checks what writeTypedText hands to dataStore.apply, which is mocked so that nothing is stored.
 * One test reads the rows for a note that exists, the other ends the page while the note's id is
 * still a pending promise.
 */
import { expect, test, vi } from "vitest"
import { dataStore } from "#data/store/dataStore.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { existingNote, writeTypedText } from "./typedText.ts"

/**
 * Hoisted above the imports, since typedText.ts registers for the page's end as it loads. One
 * target serves as window and document, so an event reaches the listeners of either.
 */
const page = vi.hoisted(() => {
  const target = new EventTarget()
  globalThis.addEventListener = target.addEventListener.bind(target)
  vi.stubGlobal("document", Object.assign(target, { visibilityState: "hidden" }))
  return target
})
vi.mock("#data/bodies/bodyLoading.ts", () => ({ loadPart: async () => {} }))

test("what no caret has taken over comes behind the lines that the note has elsewhere", async () => {
  const apply = vi.spyOn(dataStore, "apply").mockClear().mockResolvedValue({ written: 2 })
  await writeTypedText({ text: "new\nnewer" }, existingNote("day", "agency"))
  const rows = apply.mock.calls[0]![0].upserts
  const texts = [...rows]
    .sort((a, b) => (a.sort_key < b.sort_key ? -1 : 1))
    .map(({ content, part }) => [JSON.parse(content)[0].text, part])
  expect(texts).toEqual([
    ["new", "agency"],
    ["newer", "agency"],
  ])
  // Keys made for moment 0 stand for lines written earlier.
  const elsewhere = treeFromSpecs([{ content: [] }, { content: [] }, { content: [] }], 0)
  for (const { sortKey } of elsewhere.blocks.values()) {
    for (const row of rows) expect(row.sort_key > sortKey).toBe(true)
  }
})

test.each(["pagehide", "visibilitychange"])(
  "what waits for its note is written at %s, and not again once the note is there",
  async end => {
    const apply = vi.spyOn(dataStore, "apply").mockClear().mockResolvedValue({ written: 1 })
    let make = (_id: string) => {}
    const id = new Promise<string>(resolve => {
      make = resolve
    })
    const written = writeTypedText({ text: "soon" }, { id: () => id, idNow: () => "plan" })
    expect(apply).not.toHaveBeenCalled()
    page.dispatchEvent(new Event(end))
    expect(apply.mock.calls).toMatchObject([[{ objectId: "plan", upserts: [{ part: "notes" }] }]])
    make("plan")
    await written
    // The write at the page's end took the text out of unwritten, so the one after make finds
    // nothing to do.
    expect(apply).toHaveBeenCalledTimes(1)
  },
)
