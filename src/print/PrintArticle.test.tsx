// @vitest-environment happy-dom
import { renderToStaticMarkup } from "react-dom/server"
import { expect, test } from "vitest"
import type { BlockSpec } from "#model/blocks/block.ts"
import { textToContent } from "#model/content/contentText.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { taskStatusProperty } from "#model/objects/builtinProperties.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { PrintOutline } from "./PrintBlock.tsx"
import { PrintContextProvider } from "./printContext.ts"

/**
 * Gives a map entry, so that a list of these can go straight into `new Map`. The title repeats the
 * id, and the status is stored as a list with one value under the id of the status property.
 */
const task = (id: string, status: string): [string, ObjectRecord] => [
  id,
  {
    id,
    title: id,
    objectClassId: classIds.task,
    properties: { [taskStatusProperty.id]: [status] },
    createdAt: 0,
    lastUpdated: 0,
  },
]

/**
 * Renders to a string and parses it into a detached element, so no effects run and the tests see
 * what the first render yields. With `documentLayout` false, a block without a kind keeps its
 * bullet.
 */
const print = (...blocks: BlockSpec[]): Element => {
  const page = document.createElement("div")
  const context = {
    noteId: "note",
    objects: new Map([task("paid", "done"), task("open", "next")]),
    assets: new Map(),
    embeds: new Map(),
    documentLayout: false,
  }
  page.innerHTML = renderToStaticMarkup(
    <PrintContextProvider value={context}>
      <PrintOutline blocks={blocks} />
    </PrintContextProvider>,
  )
  return page
}

test("a task is printed with its own box", () => {
  const linked = (id: string): BlockSpec => ({
    kind: "task",
    content: [{ type: "wikiLink", attrs: { id } }],
  })
  // Four cases in order: a task that is done, one with another status, a task block that links to
  // nothing, and a plain block. The markers are compared as a list, so their order counts too.
  const page = print(linked("paid"), linked("open"), { kind: "task", content: [] }, { content: [] })
  const markers = [...page.querySelectorAll(".print-marker")].map(marker => marker.textContent)
  expect(markers).toEqual(["☑", "☐", "☐", "•"])
})

test.each([
  ["code", true, false],
  ["both", true, true],
  [undefined, false, true],
])("a diagram shown as %s is printed so", (codeView, hasText, hasDiagram) => {
  // Without a `codeView`, a mermaid block prints as the diagram alone.
  const props = { lang: "mermaid", codeView }
  const page = print({ kind: "code", content: textToContent("graph LR"), props })
  expect(page.querySelector("pre") !== null).toBe(hasText)
  expect(page.querySelector("[data-code-diagram]") !== null).toBe(hasDiagram)
})

test("browsers begin each page of a long table with its header row", () => {
  // Three rows of one column. The props name no `headerRow`, and the first row still lands in
  // `thead`, so a header row is the default and has to be switched off explicitly.
  const cells = ["Name", "Ada", "Ben"].map(name => [textToContent(name)])
  const page = print({ kind: "table", content: [], props: { cells } })
  expect(page.querySelector("thead")?.textContent).toBe("Name")
  expect(page.querySelector("tbody")?.textContent).toBe("AdaBen")
  const plain = print({ kind: "table", content: [], props: { cells, headerRow: false } })
  expect(plain.querySelector("tbody")?.textContent).toBe("NameAdaBen")
})
