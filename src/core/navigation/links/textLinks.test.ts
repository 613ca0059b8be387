// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { dataStore } from "#data/store/dataStore.ts"
import type { LinkTarget } from "#model/content/inlineContent.ts"
import { translate } from "#model/i18n/translate.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { initialOutlineState } from "#model/store/outlineState.ts"
import { outlineStore, setObjects, setRefBlocks } from "#model/store/outlineStore.ts"
import { setToaster } from "#shared/lib/toasts.ts"
import { setRouter } from "../routes/router.ts"
import { panelStore, parsePanelState } from "../tabs/panel.ts"
import { followLinkTarget, plainClick } from "./textLinks.ts"

/** What the user has seen. */
const seen: string[] = []

beforeEach(() => {
  seen.length = 0
  outlineStore.setState(initialOutlineState)
  panelStore.setState(parsePanelState(null, 1000))
  setRouter({ navigate: ({ href }: { href: string }) => seen.push(href) } as never)
  setToaster({ show: ({ text }) => seen.push(text), dismiss: () => {} })
  vi.stubGlobal("open", (address: string) => seen.push(address))
})
afterEach(() => {
  setToaster(null)
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test.each<[LinkTarget | null, string]>([
  [null, translate("followLink.none")],
  [{ type: "url", href: "https://e.com" }, "https://e.com"],
  [{ type: "url", href: "javascript:alert(1)" }, ""],
  [{ type: "object", id: "x" }, "/o/x"],
])("%j is followed", async (target, expected) => {
  await followLinkTarget(target, document.body)
  expect(seen.join()).toBe(expected)
})

test("a block of a note that isn't loaded is looked up first", async () => {
  const find = vi.spyOn(dataStore, "getBlocks").mockResolvedValue({ rows: [] } as never)
  await followLinkTarget({ type: "block", id: "gone" }, null)
  expect(seen).toEqual([translate("refs.referencedBlockDeleted")])
  setObjects([newObjectRecord("X", "RootPage", {}, "x")])
  setRefBlocks(new Map([["b", { objectId: "x", content: [] }]]))
  await followLinkTarget({ type: "block", id: "b" }, null, { ...plainClick, shiftKey: true })
  expect(panelStore.getState().tabs).toMatchObject([{ objectId: "x" }])
  expect(find).toHaveBeenCalledOnce()
})
