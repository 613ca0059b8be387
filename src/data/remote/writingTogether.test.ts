/*
 * Lets three devices edit one note at random, going offline now and then, and checks that no
 * written word is lost. `writeAll` runs on all devices at once and collects the words that
 * `writeOnce` reports as written. When the work is saved and uploaded and the outlines agree, each
 * word must be in the note or among the server's conflicts.
 */
import { afterAll, beforeAll, expect, test } from "vitest"
import { contentPlainText, textToContent } from "#model/content/contentText.ts"
import { pause } from "#shared/lib/pause.ts"
import { createNote, line, linesOf, openOn, stateOf } from "../../../harness/openNotes.ts"
import { createRandom, type Random } from "../../../harness/random.ts"
import { createAccount, openClient, type TestClient } from "../../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../../harness/testServer.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"
import { conflictsOf } from "../../../server/upload/conflicts.ts"

let server: TestServer

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

/** Words are only ever added, so that in the end every word must be there. */
const writeOnce = (client: TestClient, note: string, random: Random, word: string): boolean => {
  const { data } = client
  const tree = stateOf(client).trees.get(note)!
  // Sorted, so that the pick depends on which blocks there are and not on the order in which they
  // arrived.
  const id = random.pick([...tree.blocks.keys()].sort())
  const target = { objectId: note }
  const { content } = tree.blocks.get(id)!
  const chance = random.next()
  if (chance < 0.6) {
    data.setPane("main", { objectId: note, scope: null })
    // Half of the appended words are written with the caret in the line, the other half with no
    // line being edited.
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
  if (chance < 0.9) data.dispatch({ type, ids: [id] }, undefined, target)
  else data.dispatch({ type: "toggleCollapse", id }, undefined, target)
  return false
}

const writeAll = async (client: TestClient, note: string, random: Random, name: string) => {
  const words: string[] = []
  let isOnline = true
  for (let round = 0; round < 80; round++) {
    // The full stop ends the word, so that a lost "x1." is not found inside "x12.".
    const word = `${name}${round}.`
    if (writeOnce(client, note, random, word)) words.push(word)
    if (random.below(25) === 0) {
      if (isOnline) client.goOffline()
      else await client.goOnline()
      isOnline = !isOnline
    }
    await pause(random.below(100))
  }
  // A device that ends offline could never upload its last words, and the outlines would not
  // become equal.
  if (!isOnline) await client.goOnline()
  client.data.setEditing(null)
  await client.data.flushSaves()
  return words
}

test("of all that three devices write in one note nothing is lost", async () => {
  const account = await createAccount(server, "writers")
  const open = () => openClient(server, account)
  const clients = await Promise.all([open(), open(), open()])
  try {
    for (const { data } of clients) {
      data.setSaveState("saved")
      data.watchTreeChanges()
      data.startCollapseSync()
    }
    const [first] = clients
    const note = await createNote(first!, "Plan", line("a"), line("b"), line("c"), line("d"))
    await openOn(clients, note)
    // The seeds 0, 1 and 2 give each device its own repeatable choices, though the timing still
    // varies between runs.
    const words = await Promise.all(
      clients.map((client, index) => writeAll(client, note, createRandom(index), "xyz"[index]!)),
    )
    const isSettled = async () => {
      for (const { data } of clients) {
        if (data.hasUnsavedWork() || (await data.pendingChangeCount())) return false
      }
      return new Set(clients.map(client => linesOf(client, note).join("\n"))).size === 1
    }
    await waitUntil(isSettled, "one outline on all devices", 15_000)
    const shown = linesOf(first!, note).join("\n")
    const aside = JSON.stringify([...conflictsOf(server.store!, note)])
    // Words that the server set aside as a conflict count as kept, since they can still be found.
    const isKept = (word: string) => shown.includes(word) || aside.includes(word)
    expect(words.flat().filter(word => !isKept(word))).toEqual([])
    // Each block has its line, so none has dropped out of the outline while lines were moved on
    // several devices.
    expect(linesOf(first!, note)).toHaveLength(stateOf(first!).trees.get(note)!.blocks.size)
  } finally {
    await Promise.all(clients.map(client => client.close()))
  }
})
