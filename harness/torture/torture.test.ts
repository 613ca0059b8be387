/*
 * Runs a short torture round and checks two rules for words after a server has gone back to a
 * backup. The first test lets three devices work for some seconds and expects no faults. The other
 * two need no real devices: they write straight into the server's `blocks` table, take a backup,
 * write again and compare the database with the copy inside the callback of `goBack`. The order
 * matters, since only what was written before `backUp` is in the copy.
 */
import { expect, test } from "vitest"
import { textToContent } from "#model/content/contentText.ts"
import { createAccount } from "../testClient.ts"
import { startTestServer } from "../testServer.ts"
import type { Device } from "./device.ts"
import { onlyOnServer, settledPlaces } from "./foundWords.ts"
import { tortureRound } from "./round.ts"
import { createWordLives } from "./wordLives.ts"

test("after a few seconds of torture nothing is missing", async () => {
  const { words, faults } = await tortureRound({
    seed: 1,
    devices: 3,
    seconds: 4,
    slowestMs: 0,
  })
  expect(faults.join("\n\n")).toBe("")
  // Without this, a round in which nobody wrote a word would pass as well.
  expect(words).toBeGreaterThan(0)
})

test("of the words that no device has, only those that the copy lacks go with a server", async () => {
  const server = await startTestServer()
  try {
    await createAccount(server, "Ada")
    const lives = createWordLives()
    const [copied, later] = [lives.create("a"), lives.create("a")]
    const write = (text: string) =>
      server
        .store!.db.prepare("UPDATE blocks SET content = ?")
        .run(JSON.stringify(textToContent(text)))
    write(copied)
    const goBack = await server.backUp()
    // The first word is now in both the database and the copy, the second only in the database, so
    // just the second counts as lost.
    write(copied + later)
    let lost: string[] = []
    await goBack((db, copy) => {
      lost = onlyOnServer(db, copy, [], lives)
    })
    expect(lost).toEqual([later])
  } finally {
    await server.close()
  }
})

test("a word may come back with the copy when no device had the text that replaced it", async () => {
  const server = await startTestServer()
  try {
    await createAccount(server, "Ada")
    const [old, later] = [textToContent("‹a.1›"), textToContent("‹a.2›")].map(text =>
      JSON.stringify(text),
    )
    const { db } = server.store!
    const { id } = db.prepare<[], { id: string }>("SELECT id FROM blocks LIMIT 1").get()!
    const write = (text = "") =>
      server.store!.db.prepare("UPDATE blocks SET content = ? WHERE id = ?").run(text, id)
    write(old)
    const goBack = await server.backUp()
    write(later)
    const placesWith = async (text = "") => {
      const device = { storedLines: () => [id + text], storedText: () => text } as unknown as Device
      let words: string[] = []
      await goBack((db, copy) => {
        words = [...settledPlaces(db, copy, [device], new Map()).keys()]
      })
      // Puts the later text back, so that the next call starts from the same state.
      write(later)
      return words
    }
    // A device that still has ‹a.1› hasn't seen its replacement, so the word isn't settled and may
    // return. A device with ‹a.2› has, which settles ‹a.1›.
    expect(await placesWith(old)).not.toContain("‹a.1›")
    expect(await placesWith(later)).toContain("‹a.1›")
  } finally {
    await server.close()
  }
})
