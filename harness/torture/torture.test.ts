import { expect, test } from "vitest"
import { textToContent } from "#model/content/contentText.ts"
import { createAccount } from "../testClient.ts"
import { startTestServer } from "../testServer.ts"
import { onlyOnServer } from "./checks.ts"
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
  expect(words).toBeGreaterThan(10)
}, 120_000)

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
