// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { upsertObject } from "#model/store/outlineStore.ts"
import { Menu, MenuContent } from "#shared/controls/Menu.tsx"
import { WritePartRows } from "./NoteMenuList.tsx"

/**
 * Vitest moves vi.mock above the imports, so the mock function has to be made in vi.hoisted, or
 * the factory would reach for it too early.
 */
const { openPartAndEdit } = vi.hoisted(() => ({ openPartAndEdit: vi.fn() }))
vi.mock("#outline/commands/partPanes.ts", () => ({ openPartAndEdit }))
// React warns about updates wrapped in act unless this flag is set.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)

test("the parts that a document hides are begun from its menu, those of an outline on the page", async () => {
  const root = createRoot(document.body.appendChild(document.createElement("div")))
  // Each call stores a new object and renders into the same root, so the rows found belong to the
  // latest object.
  const rowsOf = async (classId: string, layout: string) => {
    const object = newObjectRecord("Garden", classId, { layout })
    upsertObject(object)
    await act(async () =>
      root.render(
        <Menu open>
          <MenuContent>
            <WritePartRows object={object} pane="main" />
          </MenuContent>
        </Menu>,
      ),
    )
    const rows = [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')]
    return { id: object.id, rows }
  }
  expect((await rowsOf(classIds.concept, "outline")).rows).toEqual([])
  expect((await rowsOf(classIds.tag, "document")).rows).toEqual([])
  // Only this pairing of class and layout gives rows. The expected calls also prove their number
  // and order: with no rows, nothing would be clicked and the list of calls would be empty.
  const { id, rows } = await rowsOf(classIds.concept, "document")
  for (const row of rows) await act(async () => row.click())
  expect(openPartAndEdit.mock.calls).toEqual([
    ["main", id, "agency"],
    ["main", id, "reference"],
  ])
  await act(async () => root.unmount())
})
