import type { BlockSpec } from "#model/blocks/block.ts"
import { childrenOf, walkBlocks } from "#model/blocks/treeReading.ts"
import { contentPlainText, textToContent } from "#model/content/contentText.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { defaultMergeChoices } from "#model/snapshots/mergePlan.ts"
import { pause } from "#shared/lib/pause.ts"
import type { TestClient } from "./testClient.ts"
import { waitUntil } from "./waitUntil.ts"

export const line = (text: string, ...children: BlockSpec[]): BlockSpec => ({
  content: textToContent(text),
  children,
})

export const stateOf = ({ data }: TestClient) => data.outlineStore.getState()

/**
 * The lines of a note as its pane shows them: with a dash for each level, and dots after folded
 * lines.
 */
export const linesOf = (client: TestClient, objectId: string): string[] => {
  const tree = stateOf(client).trees.get(objectId)
  const lines: string[] = []
  if (!tree) return lines
  walkBlocks(tree, childrenOf(tree, null), id => {
    let depth = 0
    for (let at = tree.blocks.get(id); at?.parentId; at = tree.blocks.get(at.parentId)) depth++
    const { content, collapsed } = tree.blocks.get(id)!
    lines.push(`${"-".repeat(depth)}${contentPlainText(content)}${collapsed ? "…" : ""}`)
    return "into"
  })
  return lines
}

export const shows = async (client: TestClient, objectId: string, ...lines: string[]) => {
  const isShown = () => linesOf(client, objectId).join("\n") === lines.join("\n")
  await waitUntil(isShown).catch(() => {
    throw new Error(`${lines.join(" | ")} expected, not ${linesOf(client, objectId).join(" | ")}`)
  })
}

/** The ids of the top lines. */
export const topBlocks = (client: TestClient, objectId: string): string[] => [
  ...childrenOf(stateOf(client).trees.get(objectId)!, null),
]

export const write = ({ data }: TestClient, objectId: string, id: string, text: string) =>
  data.dispatch({ type: "setContent", id, content: textToContent(text) }, undefined, { objectId })

export const createNote = async (
  { data }: TestClient,
  title: string,
  ...specs: BlockSpec[]
): Promise<string> => {
  const note = data.newObjectRecord(title, classIds.concept)
  await data.persistNewObject(note, specs)
  return note.id
}

/** Merges two notes like the dialog, but without tabs that would have to follow. */
export const mergeNotes = async ({ data }: TestClient, from: string, into: string) => {
  const before = await data.loadMergeSnapshot(from, into)
  await data.mergeWithUndo(before, from, into, defaultMergeChoices)
}

/** Opens the note on these devices, which then follow changes from elsewhere. */
export const openOn = async (clients: readonly TestClient[], objectId: string) => {
  for (const client of clients) {
    const { data } = client
    data.startRemoteRefresh()
    data.watchHeldRefresh()
    await waitUntil(() => stateOf(client).objects.has(objectId), "the object on every device")
    await data.openNote(objectId)
    await waitUntil(() => data.bodyStreamHasSynced(objectId), "the whole body")
  }
}

/** Saves and uploads everything, and waits until the server's answers are processed. */
export const settle = async ({ data }: TestClient) => {
  await data.flushSaves()
  await waitUntil(async () => (await data.pendingChangeCount()) === 0, "the upload")
  await pause(500)
}
