/*
 * Types on a phone without a connection, loses the answer to its upload, ends the page and goes on
 * typing in a new one, then expects the other device to show just the final text of both lines.
 */
import { expect, test } from "vitest"
import { createNote, line, openOn, settle, shows, topBlocks, write } from "./openNotes.ts"
import type { TestClient } from "./testClient.ts"
import { testDevices } from "./testDevices.ts"

const devices = testDevices()

/** Types the text word by word, and each word is saved by itself. */
const typeOut = async (client: TestClient, note: string, at: number, text: string) => {
  const words = text.split(" ")
  for (const [index] of words.entries()) {
    // Each step writes the whole line so far: "one", then "one two".
    write(client, note, topBlocks(client, note)[at]!, words.slice(0, index + 1).join(" "))
    await client.data.flushSaves()
  }
}

test("words that were typed offline arrive once, though answers are lost and pages end", async () => {
  const [phone, laptop] = await devices.openDevices()
  const note = await createNote(phone, "On the way", line("first"), line("second"))
  await settle(phone)
  await openOn([phone, laptop], note)
  phone.goOffline()
  await typeOut(phone, note, 0, "one two three four five six seven eight")
  await typeOut(phone, note, 1, "the second line has a few words as well")
  // Not awaited, so that the next line can wait for the upload's answer and drop it. The server
  // has then begun to answer, but the phone never hears of it.
  void phone.goOnline()
  await phone.network.loseAnswerTo("/api/sync/upload")
  phone.kill()
  const next = await devices.reopen(phone, { isOffline: true })
  await next.data.openNote(note)
  await typeOut(next, note, 1, "the second line has a few words as well and two more")
  await next.goOnline()
  await settle(next)
  await shows(
    laptop,
    note,
    "one two three four five six seven eight",
    "the second line has a few words as well and two more",
  )
  expect(next.data.noticeStore.getState().items).toEqual([])
})
