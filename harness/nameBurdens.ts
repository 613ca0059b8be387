/** Requests with many names or very long ones, and changes that are refused again and again. */
import { randomUUID } from "node:crypto"
import {
  type Account,
  edit,
  line,
  many,
  openNote,
  openWriter,
  post,
  type ServerAddress,
  textNode,
  upload,
  words,
} from "./burdenRequests.ts"
import { folderOf } from "./importPackages.ts"
import { confirmImport, importPackage } from "./strangerBurdens.ts"

export const nameBurdens: Readonly<
  Record<string, (server: ServerAddress, account: Account) => Promise<unknown>>
> = {
  "unlinked mentions of 500 names in 50 MB of short lines": async server => {
    const account = await openWriter(server, `Mentioned ${randomUUID()}`)
    // Fifty uploads of 100 lines make 5,000 lines, and sending them note by note keeps each
    // request to a fiftieth of the total.
    for (let count = 0; count < 50; count++) {
      const own = await openNote(server, account)
      const lines = many(100, () => line(own, [textNode(words.repeat(180))]))
      await upload(server, own, lines)
    }
    // All names share the same beginning and differ only in the number at their end.
    const names = many(500, index => `${words}${index}`)
    await post(server, account, "/api/read/unlinked-mentions", { objectId: "x", names, limit: 50 })
  },
  "a package with 950 missing pictures whose names have 60,000 letters": async server => {
    const account = await openWriter(server, `Importer ${randomUUID()}`)
    // The index in front keeps the names distinct. Together they have about 57 million letters.
    const pictures = many(950, index => `![](${index}${"n".repeat(60_000)}.png)`)
    // Deals the pictures out in turn: note 0 gets 0, 60, 120 and so on up to 900. As 950 is 15
    // times 60 plus 50, the first 50 notes get 16 pictures and the other ten get 15.
    const files = many(60, note => pictures.filter((_, index) => index % 60 === note).join("\n\n"))
    const notes = Object.fromEntries(files.map((text, index) => [`${index}.md`, text]))
    const id = await importPackage(server, account, "obsidian", await folderOf("obsidian", notes))
    await confirmImport(server, account, id)
  },
  "5,000 refused changes, and edits behind them": async server => {
    const account = await openWriter(server, `Refused ${randomUUID()}`)
    const id = randomUUID()
    await upload(server, account, [line(account, [textNode("here")], id)])
    const contentOf = (text: string) => ({ content: JSON.stringify([textNode(text)]) })
    // The line says "here", so the earlier content that this edit names never matches it.
    const unknown = edit("blocks", id, contentOf("never there"), contentOf(words.repeat(20)))
    for (let count = 0; count < 5000; count++) {
      await upload(server, account, [unknown], { atomic: true })
    }
    // Every edit names "here" as the earlier content, not the number that the edit before it
    // wrote.
    const edits = many(2000, index => edit("blocks", id, contentOf("here"), contentOf(`${index}`)))
    await upload(server, account, edits)
  },
}
