/*
 * Checks that answers about links are remembered, with a stubbed fetch, and that bookmarks of
 * articles turn into embeds, with a test server and a client. The second test uses the client's
 * own store and functions, so its edits and its checks meet in the same state.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import type { BlockSpec } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { createAccount, openClient } from "../../../harness/testClient.ts"
import { startTestServer } from "../../../harness/testServer.ts"
import { fetchLinkMetadata } from "./linkServices.ts"

test("a title is asked for once, and again after a failure", async () => {
  // One answer for each request that is expected: the failure serves both simultaneous calls,
  // which share one promise, and the film serves the next call. The call after that is answered
  // from memory, and example.com causes no request, which leaves the count at 2.
  const answers = [new Response("", { status: 500 }), Response.json({ title: "A film" })]
  const request = vi.fn(async () => answers.shift()!)
  vi.stubGlobal("fetch", request)
  const link = "https://vimeo.com/1234"
  expect(await Promise.all([fetchLinkMetadata(link), fetchLinkMetadata(link)])).toEqual([
    null,
    null,
  ])
  expect(await fetchLinkMetadata(link)).toEqual({ title: "A film" })
  expect(await fetchLinkMetadata(link)).toEqual({ title: "A film" })
  expect(await fetchLinkMetadata("https://example.com")).toBeNull()
  expect(request).toHaveBeenCalledTimes(2)
  vi.unstubAllGlobals()
})

test("an article's link becomes the embedded article", async () => {
  const server = await startTestServer()
  const client = await openClient(server, await createAccount(server, "Ada"))
  onTestFinished(async () => {
    await client.close()
    await server.close()
  })
  const { setTree, setPane, outlineStore, linkToZevrinEmbed } = client.data
  const link = "https://zevrin.example/zevrin/articles/abc"
  const other = "https://zevrin.example/zevrin/articles/unknown"
  const bookmark = (id: string, src: string): BlockSpec => ({
    id,
    kind: "bookmark",
    props: { src },
    content: [],
  })
  setTree("note", treeFromSpecs([bookmark("known", link), bookmark("unknown", other)], 0))
  setPane("main", { objectId: "note", scope: null })
  // An article that can't be previewed gives false before anything is dispatched.
  expect(await linkToZevrinEmbed("unknown", other, "main")).toBe(false)
  expect(await linkToZevrinEmbed("known", link, "main")).toBe(true)
  const { trees, objects, selected } = outlineStore.getState()
  const block = trees.get("note")!.blocks.get("known")!
  expect(block.kind).toBe("embed")
  const [article] = [...objects.values()].filter(({ title }) => title.startsWith("Notes that"))
  expect(block.content).toMatchObject([{ type: "wikiLink", attrs: { id: article?.id } }])
  // Nobody is writing in another block, so the changed one gets selected.
  expect([...selected]).toEqual(["known"])

  // When the article arrives, the page may already show another note.
  setTree("left", treeFromSpecs([bookmark("late", link)], 0))
  setPane("main", { objectId: "left", scope: null })
  // Not awaited, so the pane changes before the edit is dispatched, even if the preview is already
  // remembered. The edit then has to find the block through the note that holds it.
  const isDone = linkToZevrinEmbed("late", link, "main")
  setPane("main", { objectId: "note", scope: null })
  expect(await isDone).toBe(true)
  expect(outlineStore.getState().trees.get("left")!.blocks.get("late")!.kind).toBe("embed")
})
