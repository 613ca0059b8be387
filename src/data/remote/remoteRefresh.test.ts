import { expect, test } from "vitest"
import type { BlockSpec } from "#model/blocks/block.ts"
import { walkBlocks } from "#model/blocks/treeReading.ts"
import { contentPlainText, textToContent } from "#model/content/contentText.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevice, openDevices } = testDevices()

const line = (text: string, ...children: BlockSpec[]): BlockSpec => ({
  content: textToContent(text),
  children,
})

const follow = ({ data }: TestClient) => {
  data.startRemoteRefresh()
  data.watchHeldRefresh()
}

const stateOf = ({ data }: TestClient) => data.outlineStore.getState()
const treeOf = (client: TestClient, id: string) => stateOf(client).trees.get(id)

/** The shown outline, one dash for each level; folded lines end in dots. */
const linesOf = (client: TestClient, objectId: string): string[] => {
  const tree = treeOf(client, objectId)
  const lines: string[] = []
  if (!tree) return lines
  walkBlocks(tree, tree.children.get("__root__") ?? [], (id, depth) => {
    const { content, collapsed } = tree.blocks.get(id)!
    lines.push(`${"-".repeat(depth)}${contentPlainText(content)}${collapsed ? "…" : ""}`)
    return "into"
  })
  return lines
}

const shows = (client: TestClient, objectId: string, ...lines: string[]) =>
  waitUntil(
    () => linesOf(client, objectId).join("\n") === lines.join("\n"),
    `${lines.join(" | ")} instead of ${linesOf(client, objectId).join(" | ")}`,
  )

const write = ({ data }: TestClient, objectId: string, id: string, text: string) =>
  data.dispatch({ type: "setContent", id, content: textToContent(text) }, undefined, { objectId })

/** A note that is open on all these devices; answers its id and those of its blocks. */
const openTogether = async (clients: readonly TestClient[], ...specs: BlockSpec[]) => {
  const [first] = clients
  const note = first!.data.newObjectRecord("Plan", classIds.concept)
  const tree = await first!.data.persistNewObject(note, specs)
  for (const client of clients) {
    follow(client)
    await waitUntil(() => stateOf(client).objects.has(note.id), "the object on every device")
    await client.data.openNote(note.id)
    await waitUntil(() => client.data.bodyStreamHasSynced(note.id), "the body")
  }
  return { id: note.id, blocks: [...tree.children.get("__root__")!] }
}

const settled = async (client: TestClient) => {
  await client.data.flushSaves()
  await waitUntil(async () => (await client.data.pendingChangeCount()) === 0, "the upload")
  await new Promise(resolve => setTimeout(resolve, 800))
}

test("two devices write in one note, and each sees the other's lines", async () => {
  const [a, b] = await openDevices()
  const { id, blocks } = await openTogether([a!, b!], line("one"), line("two"), line("three"))
  const untouched = treeOf(b!, id)!.blocks.get(blocks[2]!)
  write(a!, id, blocks[0]!, "one, by A")
  write(b!, id, blocks[1]!, "two, by B")
  await shows(a!, id, "one, by A", "two, by B", "three")
  await shows(b!, id, "one, by A", "two, by B", "three")
  expect(treeOf(b!, id)!.blocks.get(blocks[2]!)).toBe(untouched)
})

test("the echo of one's own edit changes nothing, and undo still works", async () => {
  const client = await openDevice()
  const { id, blocks } = await openTogether([client], line("one"), line("two"))
  write(client, id, blocks[0]!, "changed")
  const tree = treeOf(client, id)
  await settled(client)
  expect(treeOf(client, id)).toBe(tree)
  expect(client.data.undo()).toBe(true)
  expect(linesOf(client, id)).toEqual(["one", "two"])
})
