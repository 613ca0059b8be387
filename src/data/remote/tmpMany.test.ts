/*
 * Lets three clients of one account write at random in the same note while their connections come
 * and go, then checks that they end with one outline and that no added word is lost. Each client
 * repeats `writeOnce` through `writeAll`, which collects only the words that were really added.
 * The test waits until the outlines agree and nothing is unsaved, then looks for each word in the
 * note or among the conflicts on the server. The choices come from seeded generators, but timing
 * still varies between runs.
 */
import { afterAll, beforeAll, expect, test } from "vitest"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { contentPlainText, textToContent } from "#model/content/contentText.ts"
import { createNote, line, linesOf, openOn, stateOf } from "../../../harness/openNotes.ts"
import { createRandom, type Random } from "../../../harness/random.ts"
import { createAccount, openClient, type TestClient } from "../../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../../harness/testServer.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"
import { conflictsOf } from "../../../server/upload/conflicts.ts"

let server: TestServer
/**
 * Only used in the messages about duplicates. All clients of all concurrent runs share it, so it
 * holds the latest move or fold of any of them.
 */
let lastOp: any

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

/** Everybody only adds words, so that every word must be found in the end. */
const writeOnce = (client: TestClient, note: string, random: Random, word: string): boolean => {
  const { data } = client
  const tree = stateOf(client).trees.get(note)!
  // Sorted, so that the pick doesn't depend on the order in which the blocks got into the map.
  const id = random.pick([...tree.blocks.keys()].sort())
  const target = { objectId: note }
  const { content } = tree.blocks.get(id)!
  // One draw decides on the action: below 0.6 the word is added to a line, below 0.7 it gets a
  // line of its own, below 0.9 the line is moved, and otherwise folded. A draw of 0.2 also leaves
  // the caret in the line, which holds back what others write there; 0.45 takes it away.
  const chance = random.next()
  if (chance < 0.6) {
    data.setPane("main", { objectId: note, scope: null })
    data.setEditing(chance < 0.3 ? { pane: "main", id, caret: "end" } : null)
    const text = `${contentPlainText(content)} ${word}`
    data.dispatch({ type: "setContent", id, content: textToContent(text) }, undefined, target)
    return true
  }
  if (chance < 0.7) {
    data.dispatch({ type: "insertAfter", afterId: id, blocks: [line(word)] }, undefined, target)
    return true
  }
  const type = random.pick(["indent", "outdent"] as const)
  lastOp = [type, id, JSON.stringify([...tree.children]), JSON.stringify([...tree.blocks.values()].map(b => [b.id, b.parentId, b.sortKey]))]
  if (chance < 0.9) data.dispatch({ type, ids: [id] }, undefined, target)
  else data.dispatch({ type: "toggleCollapse", id }, undefined, target)
  return false
}

const writeAll = async (client: TestClient, note: string, random: Random, name: string) => {
  const words: string[] = []
  let isOnline = true
  for (let round = 0; round < 120; round++) {
    // The full stop ends the word, so that a search for "x1." doesn't find "x12." and hide a loss.
    const word = `${name}${round}.`
    if (writeOnce(client, note, random, word)) words.push(word)
    if (random.below(25) === 0) {
      if (isOnline) client.goOffline()
      else await client.goOnline()
      isOnline = !isOnline
    }
    // An id listed twice under one parent makes the set smaller than the list. This check catches
    // what the client's own action did, the one after the pause what came in meanwhile.
    for (const [p, ids] of stateOf(client).trees.get(note)!.children) if (new Set(ids).size < ids.length) { console.log("DUP after", name, round, lastOp, p, ids); throw new Error("dup") }
    await new Promise(resolve => setTimeout(resolve, random.below(100)))
    for (const [p, ids] of stateOf(client).trees.get(note)!.children) if (new Set(ids).size < ids.length) { console.log("DUP between", name, round, lastOp, p, ids); throw new Error("dup") }
  }
  // A client may end its rounds offline. It has to connect again and leave its line, or its words
  // and those held back for it would never meet.
  if (!isOnline) await client.goOnline()
  client.data.setEditing(null)
  await client.data.flushSaves()
  return words
}

test.concurrent.each(Array.from({ length: 40 }, (_, i) => i + 40))("of all that three devices write in one note nothing is lost (%i)", async seed => {
  const account = await createAccount(server, `writers ${seed}`)
  const open = () => openClient(server, account)
  const clients = await Promise.all([open(), open(), open()])
  try {
    for (const { data } of clients) {
      data.setSaveState("saved")
      data.watchTreeChanges()
      data.startCollapseSync()
    }
    const note = await createNote(clients[0]!, "Plan", ..."abcd".split("").map(name => line(name)))
    await openOn(clients, note)
    // Every client gets its own sequence: seed 40 gives 400, 401 and 402, seed 41 begins at 410.
    const words = await Promise.all(
      clients.map((client, index) =>
        writeAll(client, note, createRandom(seed * 10 + index), "xyz"[index]!),
      ),
    )
    const isSettled = async () => {
      for (const c of clients) for (const [p, ids] of stateOf(c).trees.get(note)!.children) if (new Set(ids).size < ids.length) console.log("DUP", p, ids)
      const shown = new Set(clients.map(client => linesOf(client, note).join("\n")))
      if (shown.size > 1) return false
      // Equal outlines alone may be a passing moment, so changes that are still on their way count
      // as not settled.
      for (const { data } of clients) {
        if ((await data.pendingChangeCount()) || data.hasUnsavedWork()) return false
      }
      return true
    }
    // On a timeout each block is printed with its sort key in the page and in the database, to
    // show where they differ. The error is thrown on, so the test still fails.
    await waitUntil(isSettled, "one outline on all devices", 15_000).catch(async error => {
      for (const c of clients) { const t = stateOf(c).trees.get(note)!; const rows = (await c.data.dataStore.readBlocks({objectId: note})).rows
        console.log([...t.children].map(([p, ids]) => p.slice(0, 4) + ": " + ids.map(i => i.slice(0, 4) + "=" + t.blocks.get(i)!.sortKey + "/" + rows.find(r => r.id === i)?.sort_key).join(" ")).sort().join("\n")) }
      throw error
    })
    const [client] = clients
    const shown = linesOf(client!, note).join("\n")
    // When two clients change the same line, one text may be set aside as a conflict. Such words
    // count as kept.
    const aside = JSON.stringify(conflictsOf(server.store!, note))
    const isKept = (word: string) => shown.includes(word) || aside.includes(word)
    expect(words.flat().filter(word => !isKept(word))).toEqual([])
    const tree = stateOf(client!).trees.get(note)!
    // A block that can't be reached from the top, such as one whose parent is gone, is in the map
    // but not among the lines, and makes the numbers differ.
    expect(tree.blocks.size).toBe(linesOf(client!, note).length)
    expect(childrenOf(tree, null).length).toBeGreaterThan(0)
  } finally {
    await Promise.all(clients.map(client => client.close()))
  }
}, 60_000)
