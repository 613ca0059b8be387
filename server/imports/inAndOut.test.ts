/** Imports a folder of notes as people have them, exports it, and imports it again. */
import { randomBytes } from "node:crypto"
import { readdir, readFile } from "node:fs/promises"
import { join } from "node:path"
import { afterAll, beforeAll, expect, test } from "vitest"
import { folderOf, startImport, unzip } from "../../harness/importPackages.ts"
import { linesElsewhere, textsElsewhere } from "../../harness/otherMarkdown.ts"
import { createAccount, type TestAccount } from "../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../harness/testServer.ts"
import { waitUntil } from "../../harness/waitUntil.ts"

/**
 * Both tests share this server, and the helpers below read its store directly as well as calling
 * it over HTTP. The data of one test stays apart from the other's because the helpers select by
 * account and the tests create their own accounts.
 */
let server: TestServer
beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

/**
 * The PNG signature followed by random bytes. Both pictures of the first import have this same
 * content, so one constant can stand in for either of them before the second import.
 */
const picture = Buffer.concat([Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]), randomBytes(64)])

/**
 * One note and what it must look like at the stages of the round trip. The lists hold one string
 * per line, with "⏎" for a line break inside a block and PICTURE for a run of 64 hex digits.
 */
interface Station {
  readonly path: string
  /**
   * The title expected after the import, also used to look the note up in the result of `take`, so
   * it must be unique in `notes`. Notes that share a file name carry their folders, as in
   * "Haus/Plan" and "Projekte/Boot/Plan".
   */
  readonly title: string
  /**
   * A Buffer is for bytes that are not UTF-8.
   */
  readonly written: string | Buffer
  /** The lines after the import, each with its kind. Links are in angle brackets with their targets. */
  readonly here: readonly string[]
  /** The lines of the exported file as another program reads it. Without it, they must equal `here`. */
  readonly elsewhere: readonly string[]
  /** The path of the exported file, if it differs from `path`. */
  readonly exported?: string
  /** The lines after the second import, if they differ from `here`. */
  readonly again?: readonly string[]
}

/**
 * Writes "ü" as the single byte FC, which is not valid UTF-8, so the importer has to cope with
 * another encoding.
 */
const latin = (text: string) => Buffer.from(text, "latin1")

const scene = '{"type":"excalidraw","elements":[{"id":"a","type":"rectangle"}]}'

/**
 * The entries depend on one another: Links.md, Rows.md, Geld.md and the diary note link to other
 * notes by name, path or heading. Renaming or removing an entry can therefore change the expected
 * lines of others.
 */
const notes: readonly Station[] = [
  {
    path: "Sketch.excalidraw",
    title: "Sketch",
    written: scene,
    here: ["diagram "],
    // A drawing has no preview until somebody opens it.
    elsewhere: ["- [Drawing](assets/PICTURE.excalidraw)"],
    again: ["bullet <Drawing: PICTURE>"],
  },
  {
    path: "5 - 3 _is_ -.md",
    title: "5 * 3 _is_ ?",
    written: "# 5 \\* 3 \\_is\\_ ?\nFifteen",
    here: ["text Fifteen"],
    elsewhere: ["Fifteen"],
  },
  {
    path: "Alt/Reise.md",
    title: "Reise",
    written: latin("Grüße aus\nKöln\n\nÄrger über Öl"),
    here: ["text Grüße aus⏎Köln", "text Ärger über Öl"],
    elsewhere: ["Grüße aus⏎Köln", "Ärger über Öl"],
  },
  {
    path: "Haus/Plan.md",
    title: "Haus/Plan",
    written: "Paint",
    here: ["text Paint"],
    elsewhere: ["Paint"],
  },
  {
    path: "Projekte/Boot/Plan.md",
    title: "Projekte/Boot/Plan",
    written: "Launch",
    here: ["text Launch"],
    elsewhere: ["Launch"],
  },
  {
    path: "Projekte/Boot/Links.md",
    title: "Links",
    written:
      '[[Plan]], [[Haus/Plan|home]] and [it](../../Haus/Plan.md)\n\n[Web](https://example.org "Title") [deed](files/deed.pdf)\n\n[![CI](ci.svg)](https://example.org/ci)\n\n<https://example.org/a_b>, [text][1]\n\n![[boat.png]]\n![Deck](boat%20(1).png \'D\')\n\n[1]: https://example.org/1 "One"',
    here: [
      "text <Plan: Projekte/Boot/Plan>, <home: Haus/Plan> and <it: Haus/Plan>",
      "text <Web: https://example.org> [deed](files/deed.pdf)",
      "text <CI: https://example.org/ci>",
      "text <https://example.org/a_b: https://example.org/a_b>, <text: https://example.org/1>",
      "image ",
      "image Deck",
    ],
    elsewhere: [
      "[[Projekte/Boot/Plan|Plan]], [[Haus/Plan|home]] and [[Haus/Plan|it]]",
      "[Web](https://example.org) [deed](files/deed.pdf)",
      "[CI](https://example.org/ci)",
      "[https://example.org/a_b](https://example.org/a_b), [text](https://example.org/1)",
      "![](assets/PICTURE.png)",
      "![Deck](assets/PICTURE.png)",
    ],
  },
  {
    path: "Signs.md",
    title: "Signs",
    written:
      "\\# is a hash\n\n1986\\. What a year\n\n\\- minus five\n\n\\[\\[no link\\]\\] and \\#notag at all\n\n&lt;b&gt; a\\_b\\_ 5 \\* 3",
    here: [
      "text # is a hash",
      "text 1986. What a year",
      "text - minus five",
      "text [[no link]] and #notag at all",
      "text <b> a_b_ 5 * 3",
    ],
    elsewhere: [
      "# is a hash",
      "1986. What a year",
      "- minus five",
      "[[no link]] and #notag at all",
      "<b> a_b_ 5 * 3",
    ],
  },
  {
    path: "Steps.md",
    title: "Steps",
    written:
      "1. Sand\n   - by hand\n     1. twice\n\n   |grit|\n   |--|\n   |80|\n2. Paint\n\n> [!WARNING] Wet\n> until noon\n> - gloves\n>   - old ones",
    here: [
      "numbered Sand",
      "  bullet by hand",
      "    numbered twice",
      "  table grit⏎80",
      "numbered Paint",
      "callout Wet⏎until noon",
      "  bullet gloves",
      "    bullet old ones",
    ],
    elsewhere: [
      "1. Sand",
      "  - by hand",
      "    1. twice",
      "  - | grit |",
      "    | 80 |",
      "2. Paint",
      "> [!WARNING] Wet⏎until noon",
      "> - > gloves",
      "  > - > old ones",
    ],
  },
  {
    path: "Rows.md",
    title: "Rows",
    written:
      "|a|b|\n|--|--|\n|[[Haus/Plan|home]]|2|three|\n\n[#1st](https://example.org) [deed](/Boot/Plan)",
    here: [
      "table a⏎b⏎⏎<home: Haus/Plan>⏎2⏎three",
      "text <#1st: https://example.org> <deed: Projekte/Boot/Plan>",
    ],
    elsewhere: [
      "| a | b | |",
      "| [[Haus/Plan|home]] | 2 | three |",
      "[#1st](https://example.org) [[Projekte/Boot/Plan|deed]]",
    ],
  },
  {
    path: "Head.md",
    title: "Head",
    written:
      "---\ntags: [boat]\naliases: [Top]\ncreated: 2019-05-04\nowner: Ada\n---\n# Head\n\n## Part\n\nText",
    here: ["code owner: Ada", "h2 Part", "text Text"],
    elsewhere: ["<fence yaml>owner: Ada", "## Part", "Text"],
  },
  {
    path: "Haus/Kosten.md",
    title: "Kosten",
    written: "# Kosten\n\n## Im Winter\n\nHeizung",
    here: ["h2 Im Winter", "text Heizung"],
    elsewhere: ["## Im Winter", "Heizung"],
  },
  {
    path: "Orte/Geld.md",
    title: "Geld",
    written:
      "[[Kosten#Im Winter]], [Kohle](../Haus/Kosten.md#im-winter), ![weg](anderswo/boat.png) <!-- Ada fragen -->",
    here: [
      "text ((Im Winter)), <Kohle: #Im Winter>, ![weg](anderswo/boat.png) <!-- Ada fragen -->",
    ],
    elsewhere: [
      "[[Haus/Kosten#Im Winter|Im Winter]], [Kohle](../Haus/Kosten.md#im-winter), ![weg](anderswo/boat.png) <!-- Ada fragen -->",
    ],
  },
  {
    path: "Orte/Trieste.md",
    title: "Trieste",
    written: "1. Hafen\n  - Mole\n2. Dom\n\n- [ ] Kaffee\n - schwarz",
    here: ["numbered Hafen", "  bullet Mole", "numbered Dom", "todo Kaffee", "  bullet schwarz"],
    elsewhere: ["1. Hafen", "  - Mole", "2. Dom", "- [ ] Kaffee", "  - schwarz"],
  },
  {
    path: "Verein/Sitzungen/2024-09-10.md",
    title: "Verein/Sitzungen/2024-09-10",
    written: "Da: Ada\n\nKasse",
    here: ["text Da: Ada", "text Kasse"],
    elsewhere: ["Da: Ada", "Kasse"],
  },
  {
    path: "Beruf/Sitzungen/2024-09-10.md",
    title: "Beruf/Sitzungen/2024-09-10",
    written: "- Kasse\n- Urlaub",
    here: ["bullet Kasse", "bullet Urlaub"],
    elsewhere: ["- Kasse", "- Urlaub"],
  },
  {
    path: "Tagebuch/2024-09-10.md",
    title: "2024-09-10",
    written: "Kasse [[Trieste]]",
    here: ["text Kasse <Trieste>"],
    elsewhere: ["Kasse [[Orte/Trieste|Trieste]]"],
    exported: "2024-09-10.md",
  },
]

/**
 * Renders a stored note in the notation of `here`, straight from the database: two spaces of
 * indent per level, the kind of the block, then its content.
 */
const bodyOf = (noteId: string): string[] => {
  const store = server.store!
  // Reads only the first node of the block, which is enough for plain headings such as "Im
  // Winter".
  const textOfBlock = (id: string) =>
    JSON.parse(String(store.readRow("blocks", id)!.content))[0].text as string
  const rows = store.db
    .prepare<[string], Record<string, string | null>>(
      "SELECT * FROM blocks WHERE object_id = ? AND deleted_at IS NULL ORDER BY sort_key",
    )
    .all(noteId)
  // Goes depth first from the blocks without a parent. Filtering keeps the order of `sort_key`
  // among siblings, so the rows need no second sort.
  const under = (parent: string | null, indent: string): string[] =>
    rows
      .filter(row => row.parent_id === parent)
      .flatMap(row => {
        const nodes = JSON.parse(row.content!) as {
          readonly type: string
          readonly text?: string
          readonly attrs?: { readonly id: string; readonly label?: string }
          readonly marks?: readonly { readonly attrs?: { readonly href?: string } }[]
        }[]
        const text = nodes.map(({ type, text, attrs, marks }) => {
          // Must come before the lookup of a target, because the id here belongs to a block and
          // not to an object.
          if (type === "blockRef") return `((${textOfBlock(attrs!.id)}))`
          // If no row comes back, this becomes the string "undefined", which still counts as a
          // target. A broken link then shows up in the compared line as <undefined>.
          const target = attrs && String(store.readRow("objects", attrs.id)?.title)
          // Links to a block inside the app carry its id after the last slash. The id differs from
          // run to run, so the text of the block takes its place: the link "Kohle" reads <Kohle:
          // #Im Winter>. Web addresses pass through as they are.
          const href = marks?.[0]?.attrs?.href?.replace(
            /^morvi-os:.*\/(.*)/,
            (_, id: string) => `#${textOfBlock(id)}`,
          )
          // With a label this gives <home: Haus/Plan>, without one <Trieste>.
          if (target) return `<${attrs.label ? `${attrs.label}: ` : ""}${target}>`
          return href ? `<${text}: ${href}>` : (text ?? "⏎")
        })
        // The space stays even if there is no content, which is why the lists expect "image " and
        // "diagram " with a space at the end.
        return [`${indent}${row.kind} ${text.join("")}`, ...under(row.id!, `${indent}  `)]
      })
  return under(null, "")
}

/**
 * Imports a zip and maps the titles of the account's notes to what `readNote` makes of them. It
 * reads all that the account has created, so it needs a fresh account, and of two notes with the
 * same title the later one would win.
 */
const take = async (account: TestAccount, content: Buffer, readNote = bodyOf) => {
  const file = { source: "obsidian", fileName: "Notes.zip", content }
  // The first await starts the import, the second waits until it has finished. Without it the
  // query could run before the notes are there.
  await (await startImport(server, account, file)).isDone()
  return new Map(
    server
      .store!.db.prepare<[string], { id: string; title: string }>(
        `SELECT objects.id, title FROM objects JOIN spaces ON spaces.id = space_id
         WHERE created_by = ? AND purged_at IS NULL`,
      )
      .all(account.id)
      .map(({ id, title }) => [title, readNote(id)]),
  )
}

/**
 * Asks for an export, waits for it in the database, and fetches the archive with the cookie of the
 * same account. The result maps paths to file contents as text, which does not preserve the bytes
 * of pictures.
 */
const exportOf = async (account: TestAccount): Promise<Map<string, string>> => {
  const ask = (path: string, method = "GET") =>
    fetch(server.url + path, { method, headers: { cookie: account.cookie } })
  await ask("/api/exports", "POST")
  const find = server.store!.db.prepare<[string], string>(
    "SELECT id FROM export_jobs WHERE user_id = ? AND status = 'done'",
  )
  // `get` gives undefined until a job of this user is done. A job that ends in any other status
  // keeps this waiting up to the limit.
  await waitUntil(() => find.pluck().get(account.id) !== undefined, "the export", 20_000)
  const { url } = await (await ask(`/api/exports/${find.pluck().get(account.id)}/download`)).json()
  return unzip(Buffer.from(await (await ask(url)).arrayBuffer()))
}

test("notes are the same here, in other programs, and here again", async () => {
  const ann = await createAccount(server, "moving in", "en")
  const files = Object.fromEntries(notes.map(({ path, written }) => [path, written]))
  // The pictures lie at the top of the folder, while Links.md sits two folders down and names them
  // without a path, so they have to be found by name.
  const first = await take(
    ann,
    await folderOf("obsidian", { ...files, "boat.png": picture, "boat (1).png": picture }),
  )
  for (const { title, here } of notes) expect(first.get(title), title).toEqual(here)

  const exported = await exportOf(ann)
  // A date without a time comes back as noon UTC. The other lines of the front matter are covered
  // by the lists of Head.md.
  expect(exported.get("notes/Head.md")).toContain("\nCreated: 2019-05-04T12:00:00.000Z\n")
  for (const { path, title, elsewhere, exported: own = path } of notes) {
    // Swaps the last extension for .md, so Sketch.excalidraw is looked up as notes/Sketch.md.
    const file = `notes/${own.replace(/\.\w+$/, "")}.md`
    // Drops the front matter and the title heading, which `elsewhere` leaves out. For Head.md the
    // text then starts near "## Part"; that heading survives because the pattern wants a space
    // after a single #.
    const text = exported.get(file)!.replace(/^(?:---\n[\s\S]*?\n---\n)?\s*# .*\n/, "")
    // Notes two folders down reach the pictures through ../../assets. Shortening this lets the
    // lists write assets/ at any depth used here.
    const lines = linesElsewhere(text.replaceAll("(../../assets", "(assets"))
    expect(
      lines.map(line => line.replace(/[\da-f]{64}/, "PICTURE")),
      title,
    ).toEqual(elsewhere)
  }

  const ben = await createAccount(server, "moving on", "en")
  // The archive was read as text, which cannot hold the random bytes, so the original picture goes
  // back in under its exported name.
  const packed = Array.from(exported, ([path, text]) => [path, /png$/.test(path) ? picture : text])
  const second = await take(ben, await folderOf("obsidian", Object.fromEntries(packed)))
  // Most notes must read the same after the second import, so `again` falls back to `here`. A note
  // that is missing gives undefined and fails under its title.
  for (const { title, here, again = here } of notes) {
    const lines = second.get(title)?.map(line => line.replace(/[\da-f]{64}/, "PICTURE"))
    expect(lines, title).toEqual(again)
  }
})

/** The texts of a note in order, with all cells of its tables. */
const textsHere = (noteId: string): string[] => {
  const rows = server
    .store!.db.prepare<[string], Record<"id" | "parent_id" | "kind" | "content" | "props", string>>(
      "SELECT * FROM blocks WHERE object_id = ? AND deleted_at IS NULL ORDER BY sort_key",
    )
    .all(noteId)
  // A node without text counts as a line break, which `linesOf` later splits at.
  const textOf = (content: readonly { readonly text?: string }[]) =>
    content.map(({ text = "\n" }) => text).join("")
  const under = (parent: string | null): string[] =>
    rows
      .filter(row => row.parent_id === parent)
      .flatMap(({ id, kind, content, props }) => {
        // Table cells are kept in `props` as rows of cells, and `flat` puts them into one list.
        // Other blocks have a single text in `content`.
        const texts = kind === "table" ? JSON.parse(props).cells.flat() : [JSON.parse(content)]
        // The text of an image is left out, but blocks below it are still visited.
        return [...(kind === "image" ? [] : texts.map(textOf)), ...under(id)]
      })
  return under(null)
}

/**
 * Evens out spacing so that only words are compared: "a  b\n\n c" becomes "a b" and "c".
 */
const linesOf = (texts: readonly string[]): string[] =>
  texts
    .flatMap(text => text.split("\n"))
    .map(line => line.replace(/\s+/g, " ").trim())
    .filter(Boolean)

/** The lines of one list that the other one lacks. */
const missingIn = (lines: readonly string[], others: readonly string[]): string[] => {
  // Looks only at whether a line occurs, not at its place or how often. A missing line that stands
  // twice in `lines` is counted twice.
  const there = new Set(others)
  return lines.filter(line => !there.has(line))
}

test("what other people have written reads like in other programs, here and after an export", async () => {
  const packages = join(import.meta.dirname, "../../node_modules")
  const files: Record<string, string> = {}
  for (const name of (await readdir(packages)).slice(0, 140)) {
    // Folders without a README.md at their top, such as those that only group scoped packages,
    // give an empty text and are skipped.
    const text = await readFile(join(packages, name, "README.md"), "utf8").catch(() => "")
    if (text && textsElsewhere(text)) files[`packages/${name}/readme.md`] = text
  }
  // All the files are called readme.md, so their titles keep the folders, as in
  // "packages/vitest/readme".
  const titles = Object.keys(files).map(path => path.slice(0, -".md".length))
  // Keeps the test from passing on a mere handful of files.
  expect(titles.length).toBeGreaterThan(25)
  const written = Object.values(files).flatMap(text => linesOf(textsElsewhere(text)!))

  const [ann, ben] = [
    await createAccount(server, "many packages", "en"),
    await createAccount(server, "the same packages", "en"),
  ]
  const first = await take(ann, await folderOf("obsidian", files), textsHere)
  const here = titles.flatMap(title => linesOf(first.get(title)!))
  const exported = await exportOf(ann)
  const second = await take(
    ben,
    await folderOf("obsidian", Object.fromEntries(exported)),
    textsHere,
  )
  const again = titles.flatMap(title => linesOf(second.get(title)!))
  // Titles at the top of notes, and numbers that go on behind code, are written in another way here.
  const few = written.length / 100
  // Checking both directions finds lines that got lost as well as lines that were added. With 5000
  // written lines, fewer than 50 may differ each way.
  for (const lines of [here, again]) {
    expect(missingIn(written, lines).length).toBeLessThan(few)
    expect(missingIn(lines, written).length).toBeLessThan(few)
  }
  // No tolerance here: whatever the first import produced has to survive the export and the second
  // import.
  expect(missingIn(here, again)).toEqual([])
})
