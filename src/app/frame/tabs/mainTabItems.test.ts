/*
 * Checks the title of a main tab whose address names something that the notes don't contain,
 * during loading and after it.
 */
import { expect, test } from "vitest"
import { routeKey } from "#core/navigation/routes/routes.ts"
import { initialOutlineState } from "#model/store/outlineState.ts"
import { mainTabItem } from "./mainTabItems.tsx"

test("a note or type counts as missing only once the notes have been read", () => {
  const { objects } = initialOutlineState
  // Neither id exists in the initial state. Once loading is over, the note gets a message and the
  // list its general title.
  for (const [href, missing] of [
    ["/o/a", "找不到该内容"],
    ["/notes?type=a", "全部笔记"],
  ] as const) {
    const tab = { id: "t", pinned: false, ...routeKey(href) }
    expect(mainTabItem(tab, objects, true).title).toBe("…")
    expect(mainTabItem(tab, objects, false).title).toBe(missing)
  }
})
