import { expect, test } from "vitest"
import { routeKey } from "#core/navigation/routes/routes.ts"
import { initialOutlineState } from "#model/store/outlineState.ts"
import { mainTabItem } from "./mainTabItems.tsx"

test("a note counts as missing only once the notes have been read", () => {
  const tab = { id: "t", pinned: false, ...routeKey("/o/a") }
  const { objects } = initialOutlineState
  expect(mainTabItem(tab, objects, true).title).toBe("…")
  expect(mainTabItem(tab, objects, false).title).toBe("找不到该内容")
})
