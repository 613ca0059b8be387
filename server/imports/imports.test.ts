/*
 * Tests imports from the upload of a package to the notes that it leaves, against one server that
 * all tests share. A typical test makes an account of its own, packs files in memory, sends them
 * over HTTP with importAll, waits until the job's row has a final status, and then reads notes and
 * blocks straight from the store. Changes made by a person go through edit, as a device would send
 * them, because the import treats lines differently if somebody has touched them. Many tests
 * import the same folder again, since a second run must neither double nor lose anything.
 */
import { createHash, randomBytes, randomUUID } from "node:crypto"
import { existsSync } from "node:fs"
import { rename } from "node:fs/promises"
import { dirname, join } from "node:path"
import lzString from "lz-string"
import { afterAll, beforeAll, expect, test, vi } from "vitest"
import { importedId } from "#exchange/deterministicIds.ts"
import { maxNoteLines } from "#exchange/importSources.ts"
import { noteHead } from "#exchange/library/noteHead.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { newCustomClass, parseClassDefinition } from "#model/objects/classDefinitions.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { folderOf, uploadPackage, zipOf } from "../../harness/importPackages.ts"
import { spaceOf } from "../../harness/simulatedDevice.ts"
import { createAccount, type TestAccount } from "../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../harness/testServer.ts"
import { finish } from "../fairness/groupCommit.ts"
import type { Row } from "../store/buckets.ts"
import { spacesOfUser } from "../store/ownRows.ts"
import { spaceTypes } from "../store/spaceTypes.ts"
import { importedLines } from "./importedLines.ts"
import { partBytes } from "./importJobs.ts"
import { resumeImports } from "./runImport.ts"
import { writeNotes } from "./writeNotes.ts"

/**
 * Runs in this process, so a test can read and change its store directly while it answers
 * requests.
 */
let server: TestServer

beforeAll(async () => {
  server = await startTestServer()
})

afterAll(() => server.close())

/**
 * Posts if there is a body, and gets otherwise. A member called "status" in the answer takes the
 * place of the HTTP status, so the number is only seen for answers without one.
 */
const request = async (
  { cookie }: TestAccount,
  path: string,
  body?: unknown,
): Promise<Readonly<Record<string, unknown>>> => {
  const answer = await fetch(`${server.url}/api/imports${path}`, {
    headers: { cookie, "content-type": "application/json" },
    ...(body !== undefined && { method: "POST", body: JSON.stringify(body) }),
  })
  return { status: answer.status, ...((await answer.json()) as Record<string, unknown>) }
}

const rowOf = (id: unknown) => server.store!.readRow("import_jobs", String(id))

/**
 * Asks again until the row has one of the statuses, as a failed expectation makes vi.waitFor try
 * once more. Name every status in which the import can end: if it ends in another one, the test
 * waits for the whole timeout.
 */
const waitFor = (id: unknown, ...statuses: readonly string[]) =>
  vi.waitFor(
    () => {
      const row = rowOf(id)
      expect(statuses).toContain(row?.status)
      const { status, error } = row as Row
      return { status, error, id: String(id), report: JSON.parse(String(row!.report ?? "{}")) }
    },
    // Nearly as long as a test may take, since the machine can be busy.
    { timeout: 55_000 },
  )

/**
 * Comes back after the check and before anything is written. A refused package gives "rejected"
 * here instead of an error, so that tests can look at the reason.
 */
const upload = async (
  account: TestAccount,
  source: string,
  content: Buffer,
  fileName = "x.zip",
) => {
  const send = (path: string, init: RequestInit) =>
    fetch(server.url + path, { ...init, headers: { ...init.headers, cookie: account.cookie } })
  const id = await uploadPackage(send, { source, fileName, content })
  return waitFor(id, "ready", "rejected")
}

/**
 * Brings a package through both stages. It requires that the check succeeds, but a failed writing
 * is handed back as "failed", so a test that cares must look at the status. The default file name
 * matters: the ids of imported notes are computed from it, among other things.
 */
const importAll = async (
  account: TestAccount,
  source: string,
  content: Buffer,
  fileName?: string,
  choices = {},
) => {
  const { id, status, error } = await upload(account, source, content, fileName)
  expect([status, error]).toEqual(["ready", null])
  await request(account, `/${id}/confirm`, choices)
  return waitFor(id, "done", "failed")
}

interface Note {
  id: string
  title: string
  class_id: string
  properties: string
}

/**
 * Includes the tags and the notes that an import has made only for links. Notes in the trash are
 * in the list too, since only purged ones are left out. The order is by bytes: digits, then
 * capitals, then small letters, so "Obsidian" comes before "a".
 */
const notesOf = (account: TestAccount): Note[] =>
  server
    .store!.db.prepare<[string], Note>(
      `SELECT objects.* FROM objects JOIN spaces ON spaces.id = space_id
       WHERE created_by = ? AND import_job_id IS NOT NULL AND purged_at IS NULL ORDER BY title`,
    )
    .all(account.id)

/** Each block as its kind and content. Children are indented. */
const bodyOf = (objectId: string): string[] => {
  const rows = server
    .store!.db.prepare<[string], Record<string, string | null>>(
      "SELECT * FROM blocks WHERE object_id = ? AND deleted_at IS NULL ORDER BY sort_key",
    )
    .all(objectId)
  // Starts at the lines without a parent and goes down from there. A line whose parent is deleted
  // is therefore not shown, even if it is still stored itself.
  const under = (parent: string | null, indent: string): string[] =>
    rows
      .filter(row => row.parent_id === parent)
      .flatMap(row => {
        const text = JSON.parse(row.content!)
          .map((node: { type: string; text?: string; attrs?: { id: string; label?: string } }) => {
            if (node.type === "hardBreak") return "\n"
            const target = node.attrs && server.store!.readRow("objects", node.attrs.id)
            // A link shows its label, else the title of its note, else its bare id. The last is
            // what a link to a single line gives, because a block's id is not found among the
            // objects.
            return node.text ?? `<${node.attrs?.label ?? target?.title ?? node.attrs?.id}>`
          })
          .join("")
        return [`${indent}${row.kind} ${text}`, ...under(row.id!, `${indent}  `)]
      })
  return under(null, "")
}

/** Uploads changes of a device. */
const edit = async ({ cookie }: TestAccount, ops: readonly object[]): Promise<void> => {
  const answer = await fetch(`${server.url}/api/sync/upload`, {
    method: "POST",
    headers: { cookie, "content-type": "application/json" },
    body: JSON.stringify({ operationId: `${randomUUID()}:1`, ops }),
  })
  // Each change must have been applied. Otherwise the test would go on without it, and could pass
  // for the wrong reason.
  expect(await answer.json()).toMatchObject({ results: ops.map(() => ({ status: "applied" })) })
}

/** The start of a picture of 60 by 40 pixels. */
const pngStart = Buffer.from("89504e470d0a1a0a0000000d494844520000003c00000028", "hex")
/**
 * The header is all that is needed to learn the size. The random rest gives each run a new
 * picture, and one more byte makes another picture of it, since pictures are told apart by their
 * content.
 */
const png = Buffer.concat([pngStart, randomBytes(64)])

test("a folder of notes arrives with its links, tags, days and pictures, and only once", async () => {
  const ann = await createAccount(server, "vault")
  // The two README files need their folders in their titles, while the other names are free. The
  // alias "Road map" is how the link in the log finds the plan, although it is written in small
  // letters there.
  const vault = await folderOf("obsidian", {
    "Plan.md":
      "---\ntags: [work/next]\naliases: Road map\nstatus: open\n---\n# Next\nSee [[Ideas|my ideas]], [[Nowhere]] and [the log](sub/Log%20book.md).\n- [ ] call #home\n- look ![cat](img/cat.png) here\n\n![[cat.png]]\n\n![[Ideas]]\n",
    "sub/Log book.md": "Back to [[road map]] and ![gone](lost.png)",
    "Ideas.md": "",
    "2024-01-05.md": "---\ntags: work\n---\nA day",
    "a/README.md": "one",
    "b/README.md": "two",
    "img/cat.png": png,
    "img/in no note.png": Buffer.concat([png, randomBytes(1)]),
  })
  const { report } = await importAll(ann, "obsidian", vault)
  // Six Markdown files count as notes, one of them a day. The cat is shown twice and stored once,
  // and lost.png is the picture that failed. The one that no note shows is reported and not
  // stored, so the account has one asset.
  expect(report).toMatchObject({ notes: 6, mergedDays: 1, assets: 1, imagesFailed: 1 })
  expect(report.problems).toContainEqual({
    code: "image_unused",
    detail: { path: "img/in no note.png" },
  })
  const stored = "SELECT count(*) AS images FROM assets WHERE account_id = ?"
  expect(server.store!.db.prepare(stored).get(ann.id)).toEqual({ images: 1 })
  const notes = notesOf(ann)
  // Beside the files' notes there is one for the link to nowhere. The rest are tags: one for the
  // source, those written in the notes, and those of folders that hold notes. The folder "img" has
  // only pictures and gets none.
  expect(notes.map(({ title }) => title)).toEqual(
    ["2024-01-05", "Ideas", "Nowhere", "Obsidian", "Plan", "a/README", "b/README", "Log book"]
      .concat("home", "work", "work/next", "a", "b", "sub")
      .sort(),
  )
  const plan = notes.find(({ title }) => title === "Plan")!
  expect(JSON.parse(plan.properties)).toMatchObject({
    aliases: ["Road map"],
    tags: ["work/next", "Obsidian"].map(title => notes.find(note => note.title === title)!.id),
  })
  // The status belongs to no property, so it stays as a code block. A picture in the middle of a
  // list item becomes a line below it, which leaves two spaces where it was.
  expect(bodyOf(plan.id)).toEqual([
    "code status: open",
    "h1 Next",
    "text See <my ideas>, <Nowhere> and <the log>.",
    "todo call <home>",
    "bullet look  here",
    "  image cat",
    "image ",
    "embed <Ideas>",
  ])
  const day = notes.find(({ title }) => title === "2024-01-05")!
  const work = notes.find(({ title }) => title === "work")!
  // A day gets the tag that is written in its file, but not the one of the source.
  expect(JSON.parse(day.properties)).toEqual({
    date: "2024-01-05",
    layout: "document",
    tags: [work.id],
  })
  const log = notes.find(({ title }) => title === "Log book")!
  // The text of a picture that wasn't found stays as it was written.
  expect(bodyOf(log.id)).toEqual(["text Back to <road map> and ![gone](lost.png)"])

  const before = notes.map(({ id }) => [id, bodyOf(id)])
  await importAll(ann, "obsidian", vault)
  // Equal ids show that the second import found the same notes, and equal bodies that it added no
  // lines.
  expect(notesOf(ann).map(({ id }) => [id, bodyOf(id)])).toEqual(before)
})

test("what notes say about themselves becomes properties of the type that they name", async () => {
  const ann = await createAccount(server, "library")
  const [spaceId = ""] = spacesOfUser(server.store!, ann.id)
  const property = (id: string, kind: string, more = {}) => ({ id, kind, name: id, ...more })
  // The id differs from the name, so the test sees that the note stores the option's id: "status:
  // read" must become "done".
  const readOptions = [{ id: "done", name: "Read", color: "red" }]
  const properties = [
    property("Authors", "object", { multiple: true, targetClassId: classIds.person }),
    property("Year", "number"),
    property("Price", "number"),
    property("Weight", "number"),
    property("Status", "label", { options: readOptions }),
    property("Read on", "date"),
    property("Owned", "checkbox"),
    property("Topics", "label", { multiple: true }),
    property("Shelf", "label", { multiple: false }),
  ]
  // Written straight to the store, as the type has to be there before the import looks for it.
  server.store!.transaction(() =>
    server.store!.writeRow("object_classes", {
      id: randomUUID(),
      space_id: spaceId,
      class_id: "paper",
      definition: JSON.stringify({ name: "Paper", properties }),
      version: server.store!.nextVersion(spaceId),
    }),
  )
  const head = (...lines: readonly string[]) => ["---", ...lines, "---", ""].join("\n")
  // These heads mix values that fit their property with some that don't. "12,90" can only be a
  // decimal, while "1,250" can be read in two ways. Shelf takes a single choice, so "A, B" is one
  // name, whereas Topics takes several.
  const vault = await folderOf("obsidian", {
    "Recall.md": `${head(
      "type: paper",
      "authors:",
      '  - "[[Ada Roe]]"',
      '  - "[[Bo Li|Bo]]"',
      "year: 1999",
      "price: 12,90",
      "weight: 1,250",
      "status: read",
      "read on: 2026-03-02",
      "owned: true",
      "topics: [Memory, sleep]",
      "shelf: A, B",
      "doi: https://doi.org/10.1/x",
      "pages: 12",
    )}# Recall\nIt fades.`,
    "Sleep.md": `${head("type: Paper", "year: about 1990", "status: lost", "topics: Sleep")}Zzz`,
    "Plain.md": `${head("type: poster", 'by: ["[[Ada Roe]]", "[[Bo Li]]"]')}# Another name`,
    "Both.md": head("type: [Paper, Draft]"),
    "Ada Roe.md": "Writes.",
  })
  // Counts the files. The author who is only named by a link has a note as well, but no file.
  expect((await importAll(ann, "obsidian", vault)).report.notes).toBe(5)
  const notes = new Map(notesOf(ann).map(note => [note.title, note]))
  const idOf = (title: string) => notes.get(title)!.id
  const tags = [idOf("Obsidian")]
  // A choice property without options gets those that the notes name.
  const type = spaceTypes(server.store!, spaceId).get("paper")!
  // The import has made these options and their ids, so the test looks the ids up by name.
  const [topics, shelf] = ["Topics", "Shelf"].map(id => {
    const { options = [] } = type.properties.find(property => property.id === id)!
    return Object.fromEntries(options.map(option => [option.name, option.id]))
  }) as [Record<string, string>, Record<string, string>]
  const seen = (title: string) => {
    const note = notes.get(title)!
    return [note.class_id, JSON.parse(note.properties), bodyOf(note.id)]
  }
  // A property that the type doesn't have becomes text: a web address gets a line of its own, and
  // the remaining values share a code block with the weight that was not clear. The heading is
  // gone because it repeats the title.
  expect(seen("Recall")).toEqual([
    "paper",
    {
      Authors: [idOf("Ada Roe"), idOf("Bo Li")],
      Year: 1999,
      Price: 12.9,
      Status: ["done"],
      "Read on": "2026-03-02",
      Owned: true,
      Topics: [topics.Memory, topics.sleep],
      Shelf: [shelf["A, B"]],
      layout: "document",
      tags,
    },
    ["text doi: https://doi.org/10.1/x", "code weight: 1,250\npages: 12", "text It fades."],
  ])
  // "about 1990" is no number, and Status has options of its own, to which "lost" is not added.
  // Both stay readable as text. "Sleep" and "sleep" are one topic, as capitals don't count.
  expect(seen("Sleep")).toEqual([
    "paper",
    { Topics: [topics.sleep], layout: "document", tags },
    ["code year: about 1990\nstatus: lost", "text Zzz"],
  ])
  // No type is called poster, so the note gets the usual class and keeps the word as code. A value
  // made of links becomes a text line in which they work. This heading differs from the file's
  // name and therefore stays.
  expect(seen("Plain")).toEqual([
    classIds.concept,
    { layout: "document", tags },
    ["text by: <Ada Roe>, <Bo Li>", "code type: poster", "h1 Another name"],
  ])
  // With two types named, neither is chosen, though one of them exists.
  expect(seen("Both")).toEqual([classIds.concept, { tags }, ["code type: [Paper, Draft]"]])
  // The target class of the Authors property decides what the linked notes are. That holds for the
  // one with a file and for the one made from its link.
  expect([notes.get("Ada Roe")!.class_id, notes.get("Bo Li")!.class_id]).toEqual([
    classIds.person,
    classIds.person,
  ])
})

test("exported notes bring back every property, whatever is written in it", async () => {
  const ann = await createAccount(server, "there and back")
  const [spaceId = ""] = spacesOfUser(server.store!, ann.id)
  // Names with a comma, a dash and colon, or a word for true would break a list that is written
  // without quotes. Each id equals its name, which makes a failed comparison easy to read.
  const options = ["a, b", "Yes", "- c: d", "进行中"].map(name => ({
    id: name,
    name,
    color: "red",
  }))
  // The id differs from the name on purpose. The head of a file has only names, so the import must
  // find its way back to the id.
  const property = (name: string, kind: string, more = {}) =>
    ({ id: `id of ${name}`, name, kind, visibility: "always", ...more }) as PropertyDefinition
  // Some names are ones that a head uses for itself, such as Type, Title and Description. Others
  // need quotes as keys, or can be read as a boolean, like "yes".
  const properties = [
    property("备注：说明", "text"),
    property('#1 "odd": name', "text"),
    property("Type", "text"),
    property("Title", "url"),
    property("Description", "text"),
    property("yes", "number"),
    property("When", "date"),
    property("Done?", "checkbox"),
    property("State", "label", { multiple: false, options }),
    property("States", "label", { multiple: true, options }),
    property("作者", "object", { multiple: true, targetClassId: classIds.person }),
  ]
  const type = parseClassDefinition({ properties }, newCustomClass("odd", "食谱: “中文”", 0))
  server.store!.transaction(() =>
    server.store!.writeRow("object_classes", {
      id: randomUUID(),
      space_id: spaceId,
      class_id: type.id,
      definition: JSON.stringify(type),
      version: server.store!.nextVersion(spaceId),
    }),
  )
  // In a head without quotes, these would be read as booleans, numbers, dates, lists, comments,
  // records or nothing at all. The vertical bar separates them, so none of them can contain one.
  const texts = `no|007|2024-01-05|- dash|#hash|a, b|say "no": 'yes'|line\nbreak|C:\\new|[x]|{a: b}|🎉|null|~`
  const whens = ["2024-01-05", "2024-01-05T10:00", "2024-01-05/2024-01-07"]
  const people = new Map([
    ["1", 'Roe, "Ada"'],
    ["2", "李白/诗"],
    ["3", "a | b [c]"],
  ])
  // The values rotate with the index. For n = 5 the text is "a, b", the number 1e21, the date a
  // range, the box empty, the state "Yes", and the states are all options but the first. The key
  // "description" is the note's own and must not be mixed up with the property of that name.
  const notes = texts.split("|").map((text, n) => ({
    "id of 备注：说明": text,
    'id of #1 "odd": name': text,
    "id of Type": text,
    "id of Title": "https://a.org/?b=c#d",
    "id of Description": "mine",
    description: text,
    "id of yes": [0, -1.5, 1e21][n % 3],
    "id of When": whens[n % 3],
    "id of Done?": n % 2 === 0,
    "id of State": [options[n % 4]!.id],
    "id of States": options.slice(n % 4).map(({ id }) => id),
    "id of 作者": [...people.keys()],
  }))
  const files = notes.map((values, n) => {
    const head = noteHead(type.id, type, values, id => people.get(id))
    // The heading repeats the file's name, so it must not come back as a line.
    return [`n${n}.md`, `${head}# n${n}\n`] as const
  })
  await importAll(ann, "obsidian", await folderOf("obsidian", Object.fromEntries(files)))
  const found = notesOf(ann)
  const titleOf = (id: string) => found.find(note => note.id === id)?.title
  notes.forEach((values, n) => {
    const { id, class_id, properties } = found.find(({ title }) => title === `n${n}`)!
    // The import adds a tag that the exported values didn't have, so tags are left out of the
    // comparison.
    const { tags: _, ...read } = JSON.parse(properties)
    // The people are new notes with other ids here. Their titles are what must survive, even with
    // quotes, slashes and brackets in them.
    const authors = read["id of 作者"]?.map(titleOf)
    // The empty body proves that each value was taken as a property, since one that doesn't fit
    // would be left as a line of text.
    expect([class_id, { ...read, "id of 作者": authors }, bodyOf(id)]).toEqual([
      type.id,
      { ...values, "id of 作者": [...people.values()] },
      [],
    ])
  })
})

test("links to single blocks lead there, and their marks are gone", async () => {
  const ann = await createAccount(server, "marks")
  const vault = await folderOf("obsidian", {
    "a.md":
      "See [[b#^1a2b3c]] and [[b#^1a2b3c|that]] and [[b#^gone]] and [[#^own]]\n\n![[b#^1a2b3c]]\n\nMine ^own",
    "b.md": "- One\n- Two of **them** ^1a2b3c\n- Ten is x ^2",
  })
  await importAll(ann, "obsidian", vault)
  const [a, b] = ["a", "b"].map(title => notesOf(ann).find(note => note.title === title)!)
  // The mark of the linked line is gone, while "^2", to which no link leads, is still part of its
  // text.
  expect(bodyOf(b!.id)).toEqual(["bullet One", "bullet Two of them", "bullet Ten is x ^2"])
  const { db } = server.store!
  // Searches the blocks of all accounts, so the text must be one that no earlier test has brought.
  const idOf = (text: string) =>
    db.prepare<[string], Row>("SELECT id FROM blocks WHERE content LIKE ?").get(`%${text}%`)!.id
  const [two, own] = [idOf("Two of"), idOf("Mine")]
  // The link to a mark that doesn't exist leads to the note instead. The one without a note's name
  // means a line of its own note. An embedded line comes as a text with a link to it.
  expect(bodyOf(a!.id)).toEqual([
    `text See <${two}> and <that> and <b> and <${own}>`,
    `text <${two}>`,
    "text Mine",
  ])
})

test("what was deleted in a day's note after an import stays deleted", async () => {
  const ann = await createAccount(server, "days")
  const vault = await folderOf("obsidian", { "2024-01-05.md": "one\n\ntwo" })
  await importAll(ann, "obsidian", vault)
  const [day] = notesOf(ann)
  const { db } = server.store!
  const find = db.prepare<[string], Row>(
    "SELECT * FROM blocks WHERE object_id = ? ORDER BY sort_key LIMIT 1",
  )
  // Deletes the first line of the day directly in the store. The next import has the same file and
  // must not take the absence of the line for something new.
  server.store!.writeRow("blocks", { ...find.get(day!.id)!, deleted_at: new Date().toISOString() })
  await importAll(ann, "obsidian", vault)
  expect(bodyOf(day!.id)).toEqual(["text two"])
})

test("links and pictures lead where they do in the program that has written them", async () => {
  const ann = await createAccount(server, "programs")
  const folder = {
    // Windows has other slashes.
    "Trip.md":
      "[Rome](Places\\Rome.md)\r\n\r\n![Boat](.\\img\\my boat.png)\r\n\r\n[[202701021300]]",
    "Places/Rome.md": "![](C:\\Ann\\Notes\\img\\my boat.png)",
    "202701021300 Sails.md": `[Size](#size)\n\n![][image1]\n\n## Size {#size}\n\n[image1]: <data:image/png;base64,${png.toString("base64")}>`,
    "img/my boat.png": png,
  }
  await importAll(ann, "obsidian", await folderOf("obsidian", folder))
  // The tags of the folder and the source are of no interest here.
  const notes = notesOf(ann).filter(({ class_id }) => class_id !== classIds.tag)
  // Three kinds of paths must lead to the one picture in the folder: a relative one with
  // backslashes, a full one from another computer, which is found by its end, and data within the
  // note. The number alone finds the note whose name begins with it. A link to a heading of the
  // same note stays as plain text, and the mark behind the heading is gone.
  expect(notes.map(({ id, title }) => [title, ...bodyOf(id)])).toEqual([
    ["202701021300 Sails", "text Size", "image ", "h2 Size"],
    ["Rome", "image "],
    ["Trip", "text <Rome>", "image Boat", "text <202701021300>"],
  ])
})

test("pictures keep their widths, and a number is no tag unless one is called so", async () => {
  const ann = await createAccount(server, "widths")
  const folder = {
    "a.md":
      "![[cat.png|300]]\n\n![[cat.png|Tom|200]]\n\n![Cat|90x40](cat.png)\n\n![](<cat.png>)\n\n![2024](https://a.org/b.png)\n\nSee #123 and #1st",
    "0.md": "---\ntags: ['2026']\n---\nPlans",
    "years.md": "#2026 and #2027, 10<sup>6</sup>",
    "cat.png": png,
  }
  await importAll(ann, "obsidian", await folderOf("obsidian", folder))
  const graph = { "pages/b.md": "- ![d](../cat.png){:height 9, :width 250}", "cat.png": png }
  await importAll(ann, "logseq", await folderOf("logseq", graph))
  const notes = notesOf(ann)
  const widthsOf = (title: string) =>
    server
      .store!.db.prepare<[string], number | null>(
        "SELECT props ->> 'displayWidth' FROM blocks WHERE object_id = ? ORDER BY sort_key",
      )
      .pluck()
      .all(notes.find(note => note.title === title)!.id)
  // One value for each line of the note. In "90x40" the first number is the width, "Tom" is a
  // label, and the label "2024" of a picture on the web is no width. The last null belongs to the
  // line of text.
  expect(widthsOf("a")).toEqual([300, 200, 90, null, null, null])
  // The size of the picture itself, which comes from its header and not from the note. One
  // distinct row means that all four places have the same. The picture on the web has no assetId
  // and is left out.
  const sizes = server.store!.db.prepare(
    `SELECT DISTINCT props ->> 'width' AS width, props ->> 'height' AS height FROM blocks
     WHERE object_id = ? AND props ->> 'assetId' IS NOT NULL`,
  )
  expect(sizes.all(notes.find(({ title }) => title === "a")!.id)).toEqual([
    { width: 60, height: 40 },
  ])
  expect(widthsOf("b")).toEqual([250])
  // "#123" stays text because it is only a number, while "#1st" has letters and becomes a tag.
  expect(bodyOf(notes.find(({ title }) => title === "a")!.id)).toEqual([
    "image ",
    "image Tom",
    "image Cat",
    "image ",
    "image 2024",
    "text See #123 and <1st>",
  ])
  // The head of another note has a tag called 2026, so the number is a link here. Nobody has one
  // called 2027, so that stays text.
  expect(bodyOf(notes.find(({ title }) => title === "years")!.id)).toEqual([
    "text <2026> and #2027, 10⁶",
  ])
  const titles = ["0", "1st", "2026", "Logseq", "Obsidian", "a", "b", "years"]
  expect(notes.map(({ title }) => title)).toEqual(titles)
})

test("pictures stay when the next import of their folder lacks them", async () => {
  const ann = await createAccount(server, "parts")
  const note = { "Trip.md": "We saw seals\n\n![[a.png]]\n\n![Boat](img/b.png)\n\n![[c.png]]" }
  // Only the first of the three pictures is in this package. The next one has only the second, and
  // the third never comes.
  await importAll(ann, "obsidian", await folderOf("obsidian", { ...note, "a.png": png }))
  const b = Buffer.concat([png, randomBytes(1)])
  const { report } = await importAll(
    ann,
    "obsidian",
    await folderOf("obsidian", { ...note, "img/b.png": b }),
  )
  // The first picture is not in this package either, but doesn't count as failed, since an earlier
  // import has brought it. The failed one is the third.
  expect(report).toMatchObject({ assets: 1, imagesFailed: 1 })
  const [trip] = notesOf(ann).filter(({ title }) => title === "Trip")
  // What both packages together have brought. The imports below have no pictures at all and must
  // leave it like this, with the third one still as text.
  const lines = ["text We saw seals", "image ", "image Boat", "text ![[c.png]]"]
  // A part of the folder has another name.
  for (const name of ["x.zip", "part.zip", "older.zip"]) {
    // Imports before 2 January 2027 kept no list of their pictures.
    if (name === "older.zip") {
      // Removes the stored record that names the second picture, to get the state that those
      // imports left behind.
      server.store!.db.exec("DELETE FROM imported_files WHERE lines LIKE '%/b.png%'")
    }
    await importAll(ann, "obsidian", await folderOf("obsidian", note), name)
    expect(bodyOf(trip!.id)).toEqual(lines)
  }
})

test("notes that were worked on in both applications come together, and nothing stands twice", async () => {
  const ann = await createAccount(server, "both")
  const before = {
    "2026-12-20.md": "- [ ] buy milk\n- call Tom\n- sleep",
    "Plan.md":
      "---\nstatus: open\n---\n# Aims\n\nRead about bees\n\nAsk [[Ada]]\n\n- one\n  - under one\n",
    "Draft.md": "Only this",
    "Inbox/Trip.md": "Pack",
  }
  await importAll(ann, "obsidian", await folderOf("obsidian", before))
  const find = (title: string) => notesOf(ann).find(note => note.title === title)!
  const [day, plan] = [find("2026-12-20"), find("Plan")]
  const space_id = spacesOfUser(server.store!, ann.id)[0]
  // The quotes make this match the whole text of a line: "sleep" doesn't find a line that only
  // contains the word. It looks only in this account's space, as other tests use the same words.
  const idOf = (text: string) =>
    server
      .store!.db.prepare<[string, string], string>(
        "SELECT id FROM blocks WHERE space_id = ? AND content LIKE ?",
      )
      .pluck()
      .get(String(space_id), `%"${text}"%`)!
  const content = (text: string) => JSON.stringify([{ type: "text", text }])
  // What somebody does here between the imports: one line gets more words, one is deleted, one
  // only changes its kind, and a new one is put at the end by its high sort key.
  const ops = [
    { op: "PATCH", id: idOf("call Tom"), data: { content: content("call Tom, he was out") } },
    { op: "DELETE", id: idOf("sleep") },
    { op: "PATCH", id: idOf("Aims"), data: { kind: "h2" } },
    {
      op: "PUT",
      id: randomUUID(),
      data: {
        space_id,
        object_id: plan.id,
        sort_key: "zz",
        kind: "text",
        content: content("my own line"),
      },
    },
  ].map(op => ({ table: "blocks", ...op }))
  await edit(ann, ops)

  // The same notes as they went on in the other application. One file has moved to another folder,
  // and the note that was only a link before has a file now.
  const after = await folderOf("obsidian", {
    "2026-12-20.md": "- [x] buy milk\n- call Tom\n- call Ida\n- sleep",
    "Plan.md":
      "---\nstatus: open\n---\n# Aims\n\nWhy\n\nRead about bees and wasps\n\nAsk [[Ada]]\n\n- one\n  - under one\n  - and this\n- two\n",
    "Draft.md": "All new",
    "Ada.md": "Knows bees",
    "Travel/Trip.md": "Pack\n\nGo",
  })
  // Runs twice with the same folder. The second time nothing may change, which would fail if the
  // import didn't recognise the lines that it wrote the first time.
  for (const _ of "12") {
    await importAll(ann, "obsidian", after)
    // The tick comes from the file. The call keeps the words that were added here, and the deleted
    // line stays away although the file still has it.
    expect(bodyOf(day.id)).toEqual([
      "done buy milk",
      "bullet call Tom, he was out",
      "bullet call Ida",
    ])
    // The heading keeps the kind that was chosen here. New lines from the file stand at their
    // places between the known ones, and the line that was written here stays last.
    expect(bodyOf(plan.id)).toEqual([
      "code status: open",
      "h2 Aims",
      "text Why",
      "text Read about bees and wasps",
      "text Ask <Ada>",
      "bullet one",
      "  bullet under one",
      "  bullet and this",
      "bullet two",
      "text my own line",
    ])
    const titles = ["2026-12-20", "Ada", "Draft", "Inbox", "Obsidian", "Plan", "Trip"]
    // No tag for the folder "Travel" appears: the moved file was found by its name, and its note
    // keeps the tag of the folder from which it came.
    expect(notesOf(ann).map(({ title }) => title)).toEqual(titles)
    // The new text has no word in common with the old one here, and both lines stand in the note
    // afterwards.
    expect(bodyOf(find("Draft").id)).toEqual(["text Only this", "text All new"])
    expect(bodyOf(find("Ada").id)).toEqual(["text Knows bees"])
    expect(bodyOf(find("Trip").id)).toEqual(["text Pack", "text Go"])
  }
})

interface Corrected {
  readonly title: string
  /** The file's text in each import. */
  readonly versions: readonly [string, string, string?]
  /** What somebody makes of a line here after the first import. Null deletes it, "x" ticks it, and ">" puts it last. */
  readonly here?: Readonly<Record<string, string | null>>
  /**
   * The texts that the note has after its last version, in order and without their kinds.
   * Indentation shows which lines are children.
   */
  readonly lines: readonly string[]
}

/**
 * The rule behind these cases: a line that nobody has touched follows the file, also when it is
 * changed, moved or removed there. A line that was edited here stays. If the file has changed it
 * too, both stand in the note, as in "Both". If its parent goes, it moves up, as in "Branch". In
 * "Longer here" the edited line still has all words of the file's new one, so nothing is added.
 */
const corrected: readonly Corrected[] = [
  { title: "Price", versions: ["three Euro", "four Euro"], lines: ["four Euro"] },
  { title: "Shorter", versions: ["a\n\nb\n\nc", "a\n\nc"], lines: ["a", "c"] },
  {
    title: "Rewritten",
    versions: ["# Aims\n\nRead about bees\n\nDig", "# Plans\n\nRead about wasps\n\nDig"],
    lines: ["Plans", "Read about wasps", "Dig"],
  },
  {
    title: "Both",
    versions: ["Meet at three\n\nBring cake", "Meet at four\n\nBring cake"],
    here: { "Meet at three": "Meet at three, by car" },
    lines: ["Meet at three, by car", "Meet at four", "Bring cake"],
  },
  {
    title: "Kept",
    versions: ["one two\n\nthree\n\nfour", "four"],
    here: { three: "three and a half" },
    lines: ["three and a half", "four"],
  },
  {
    title: "Away",
    versions: ["one\n\ntwo", "one\n\ntwo\n\nthree"],
    here: { two: null },
    lines: ["one", "three"],
  },
  {
    title: "Branch",
    versions: ["- top\n  - under\n- last", "- last"],
    here: { under: "under, changed" },
    lines: ["under, changed", "last"],
  },
  {
    title: "Back",
    versions: ["one\n\ntwo\n\nthree", "one\n\nthree", "one\n\ntwo\n\nthree"],
    lines: ["one", "two", "three"],
  },
  {
    title: "Moved",
    versions: ["- one\n- two\n- three\n- four", "- three\n- one\n  - four\n- two"],
    lines: ["three", "one", "  four", "two"],
  },
  {
    title: "Moved here",
    versions: ["- one\n- two\n- three", "- one\n- two\n- and a half\n- three"],
    here: { one: ">" },
    lines: ["two", "and a half", "three", "one"],
  },
  { title: "Emptied", versions: ["one\n\ntwo", ""], lines: [] },
  {
    title: "Emptied and back",
    versions: ["one\n\ntwo", "# Emptied and back", "two\n\nthree"],
    here: { one: "one and a half" },
    lines: ["one and a half", "two", "three"],
  },
  {
    title: "Longer here",
    versions: ["one\n\nmilk, eggs\n\nten", "one\n\neggs\n\nten"],
    here: { "milk, eggs": "milk, eggs and jam" },
    lines: ["one", "milk, eggs and jam", "ten"],
  },
  {
    // Imports before 2 January 2027 read such signs as code and emphasis.
    title: "Signs",
    versions: ["Gehts, Leserinnen?\n\nten", "Geht`s, Leser*innen?\n\nten"],
    here: { "Gehts, Leserinnen?": "Gehts, Leserinnen und Gäste?" },
    lines: ["Gehts, Leserinnen und Gäste?", "ten"],
  },
  {
    title: "Ticked",
    versions: ["- [ ] buy milk\n- [ ] sleep", "- [ ] buy milk and jam\n- [ ] sleep"],
    here: { "buy milk": "x" },
    lines: ["buy milk and jam", "sleep"],
  },
  { title: "2024-03-04", versions: ["- milk\n- call Tom", "- call Tom"], lines: ["call Tom"] },
]

test("a folder that is imported again brings what has changed in it", async () => {
  const ann = await createAccount(server, "corrected")
  const folderAt = (version: 0 | 1 | 2) =>
    folderOf(
      "obsidian",
      Object.fromEntries([
        ...corrected.map(({ title, versions }) => [
          `${title}.md`,
          versions[version] ?? versions[1],
        ]),
      ]),
    )
  await importAll(ann, "obsidian", await folderAt(0))
  const idOf = (title: string) => notesOf(ann).find(note => note.title === title)!.id
  const find = server
    .store!.db.prepare<[string, string], string>(
      "SELECT id FROM blocks WHERE object_id = ? AND content LIKE ?",
    )
    .pluck()
  const contentOf = (text: string) => JSON.stringify([{ type: "text", text }])
  // What the two marks do: "x" changes only the kind, so the text still counts as the file's own,
  // and ">" changes only the place.
  const signs: Readonly<Record<string, object>> = { x: { kind: "done" }, ">": { sort_key: "zz" } }
  // The blocks are looked up after the first import, since their ids exist only then. A text that
  // is neither null nor a mark becomes the new content.
  const ops = corrected.flatMap(({ title, here = {} }) =>
    Object.entries(here).map(([line, text]) => ({
      table: "blocks",
      id: find.get(idOf(title), `%"${line}"%`),
      ...(text === null
        ? { op: "DELETE" }
        : { op: "PATCH", data: signs[text] ?? { content: contentOf(text) } }),
    })),
  )
  await edit(ann, ops)
  // The last version comes twice, to show that importing the same again changes nothing.
  for (const version of [1, 2, 2] as const) {
    await importAll(ann, "obsidian", await folderAt(version))
    for (const { title, versions, lines } of corrected) {
      // The expected lines of a case with three versions hold after the third one, so they aren't
      // compared yet.
      if (versions[2] !== undefined && version === 1) continue
      // Takes off the kind and keeps the indentation: "  bullet four" becomes "  four".
      const found = bodyOf(idOf(title)).map(line => line.replace(/\w+ /, ""))
      expect(found, title).toEqual(lines)
    }
  }
  // The tick that was set here survives, though the words of the line came from the file. The
  // other line shows that the import doesn't spread it.
  expect(bodyOf(idOf("Ticked"))).toEqual(["done buy milk and jam", "todo sleep"])
})

test("a note that has text here is changed only by its text", async () => {
  const ann = await createAccount(server, "own choices")
  // The changing word is one of four in its line. Three of them are still there in the next
  // version, a share of 0.75, so the line counts as changed and not as a new one.
  const vault = (text: string) =>
    folderOf("obsidian", {
      "Garden/Bees.md": `---\ntags: [summer]\naliases: [Hive]\n---\nThe hives are ${text}\n\nHoney`,
      "2026-12-20.md": `---\ntags: [summer]\n---\nThe hives are ${text}`,
      "Log.md": "[[Wasps]]",
    })
  await importAll(ann, "obsidian", await vault("loud"))
  const find = (title: string) => notesOf(ann).find(note => note.title === title)!
  const ids = ["Bees", "2026-12-20"].map(title => find(title).id)
  const propertiesOf = (id: string) => {
    const { properties, version } = server.store!.readRow("objects", id)!
    return { ...JSON.parse(String(properties)), version }
  }
  // Makes sure that the tag was there at first. Without this, the check for its absence below
  // would prove nothing.
  for (const id of ids) expect(propertiesOf(id).tags).toContain(find("summer").id)
  // Everything that the head of the file would set again is emptied here, and the layout is
  // changed as well.
  const chosen = { tags: [], aliases: [], layout: "outline" }
  const choose = (id: string) => {
    // The version is not a property. It goes along as base_version, to say on which state of the
    // note the change is based.
    const { version, ...others } = propertiesOf(id)
    const data = { properties: JSON.stringify({ ...others, ...chosen }), base_version: version }
    return { table: "objects", op: "PATCH", id, data }
  }
  await edit(ann, ids.map(choose))
  for (const text of ["empty", "full"]) {
    await importAll(ann, "obsidian", await vault(text))
    for (const id of ids) {
      // The text must follow the file while the properties stay. Checking both in one loop shows
      // that the import did reach the note, and left its properties alone on purpose.
      expect(bodyOf(id)[0]).toBe(`text The hives are ${text}`)
      expect(propertiesOf(id)).toMatchObject(chosen)
    }
  }
})

/** How applications mark a line to which links lead, and how they write these links. */
const lineLinks = [
  {
    source: "logseq",
    path: (title: string) => `pages/${title}.md`,
    // The number completes the last group of the id, so it must be a single digit.
    mark: (line: number) => `\n  id:: 65a1f0aa-1111-4222-8333-44445555666${line}`,
    link: (line: number) => `((65a1f0aa-1111-4222-8333-44445555666${line}))`,
    embed: (link: string) => `{{embed ${link}}}`,
  },
  {
    source: "obsidian",
    path: (title: string) => `${title}.md`,
    mark: (line: number) => ` ^line${line}`,
    // This kind of link needs the name of the note, so the marked lines of the test must all be in
    // "Middle". The other source finds them by their ids alone.
    link: (line: number) => `[[Middle#^line${line}]]`,
    embed: (link: string) => `!${link}`,
  },
] as const

test.each(lineLinks)("links from $source lead to lines that were here before them", async from => {
  const ann = await createAccount(server, `links from ${from.source}`)
  const { mark, link, embed } = from
  // Each line becomes a list item, as one of the sources has nothing but those. The mark comes
  // with its own line break and indentation where it needs them.
  const bring = async (notes: Readonly<Record<string, readonly string[]>>) => {
    const files = Object.entries(notes).map(([title, lines]) => [
      from.path(title),
      lines.map(line => `- ${line}`).join("\n"),
    ])
    await importAll(ann, from.source, await folderOf(from.source, Object.fromEntries(files)))
  }
  /** The notes as they are read, with the text of each linked line. */
  const read = () => {
    // Reads only the first piece of a line's content. For a line that is itself a text with a
    // link, that is the part before the link.
    const live = server.store!.db.prepare<[string], string>(
      "SELECT content ->> '$[0].text' FROM blocks WHERE id = ? AND deleted_at IS NULL",
    )
    const textOf = (id: string) => live.pluck().get(id) ?? "deleted"
    // Replaces the ids in links by the texts of their lines, so that a link to a lost line reads
    // "deleted" instead of passing unnoticed.
    return notesOf(ann)
      .flatMap(({ id }) => bodyOf(id))
      .map(line => line.replace(/^\w+ /, "").replace(/[\da-f]{8}-[\da-f-]{27}/g, textOf))
  }
  // The first import has no marks, so these lines get ids that are computed from their texts. The
  // marks come only with the next one, and must be joined to the lines that are already there.
  await bring({ Early: ["one"], Middle: ["milk", "bread and jam", "tea"], Outer: ["two"] })
  // One marked line is changed at the same time. Of "bread and jam" two words out of three are
  // kept, which is enough to take it for the same line.
  const linked = {
    Early: ["one", `buy ${link(1)}`, embed(link(2))],
    Middle: [`milk${mark(1)}`, `bread and butter${mark(2)}`, "tea", `no ${link(1)}`],
    Outer: ["two", `sell ${link(2)}`, embed(link(1))],
  }
  const lines = [
    ...["one", "buy <milk>", "<bread and butter>"],
    ...["milk", "bread and butter", "tea", "no <milk>"],
    ...["two", "sell <bread and butter>", "<milk>"],
  ]
  const versions = server.store!.db.prepare(
    "SELECT blocks.id, blocks.version FROM blocks JOIN spaces ON spaces.id = space_id WHERE created_by = ?",
  )
  await bring(linked)
  expect(read()).toEqual(lines)
  const before = versions.all(ann.id)
  await bring(linked)
  // Each written block gets a new version, so equal versions mean that the repeated import wrote
  // none of them.
  expect(versions.all(ann.id)).toEqual(before)
  // A line with such a link gets one itself.
  await bring({
    ...linked,
    Middle: [...linked.Middle.slice(0, 3), `no ${link(1)}${mark(3)}`],
    Outer: [...linked.Outer, `why ${link(3)}`],
  })
  // The last line points to one that has a link itself. Only its first piece "no " is read, hence
  // the space before the bracket.
  expect(read()).toEqual([...lines, "why <no >"])
})

test("a note that stays away from a second import brings no others by its links", async () => {
  const ann = await createAccount(server, "deleted links")
  const folderAt = (linked: string) => folderOf("obsidian", { "Bin.md": `[[${linked}]] ^mark` })
  await importAll(ann, "obsidian", await folderAt("Old"))
  const titles = () => notesOf(ann).map(({ title }) => title)
  // The note to which the link led is in this list, and so is the deleted one later, as notes in
  // the trash are still found.
  const before = titles()
  const { id } = notesOf(ann).find(({ title }) => title === "Bin")!
  const data = { deleted_at: new Date().toISOString() }
  await edit(ann, [{ table: "objects", op: "PATCH", id, data }])
  await importAll(ann, "obsidian", await folderAt("New"))
  // If the import made notes for links before it left out the deleted note, "New" would stand
  // here.
  expect(titles()).toEqual(before)
})

test("deleted notes stay away from a second import, unless they are wanted back", async () => {
  const ann = await createAccount(server, "deleted")
  const folderAt = (more = "") =>
    folderOf("obsidian", {
      "Bin.md": "in the trash",
      "Gone.md": "gone for good",
      "2024-05-06.md": "a day",
      "Stays.md": `[[Bin]] [[Gone]] [[Linked]]${more}`,
    })
  await importAll(ann, "obsidian", await folderAt())
  const find = (title: string) => notesOf(ann).find(note => note.title === title)!
  const [bin, gone, day, linked] = ["Bin", "Gone", "2024-05-06", "Linked"].map(find)
  const data = { deleted_at: new Date().toISOString() }
  // One helper for both steps: PATCH with a time puts a note into the trash, and DELETE removes it
  // for good.
  const change = (op: string, note: Note | undefined, data: object) =>
    edit(ann, [{ table: "objects", op, id: note!.id, data }])
  for (const note of [bin, gone, day, linked]) await change("PATCH", note, data)
  // Read after the note went into the trash, since that change has raised its version.
  const version = server.store!.readRow("objects", gone!.id)!.version
  await change("DELETE", gone, { base_version: version })
  const isLive = (note: Note | undefined) => {
    const row = server.store!.readRow("objects", note!.id)
    // Both must be null: one is set for a note in the trash, the other for one that is gone for
    // good.
    return row!.deleted_at === null && row!.purged_at === null
  }
  // A new line needs the note to which it links.
  const { report } = await importAll(ann, "obsidian", await folderAt("\n\n[[Linked]]!"))
  // Three files have deleted notes, and only "Stays" is brought. "Linked" has no file and is in
  // neither number.
  expect(report).toMatchObject({ notes: 1, deletedNotes: 3 })
  // The new line revives the note to which it links. The links to the other two are in an old
  // line, which is no reason to bring them back.
  expect([bin, gone, day, linked].map(isLive)).toEqual([false, false, false, true])

  await importAll(ann, "obsidian", await folderAt(), undefined, { bringsBack: true })
  expect([bin, gone, day].map(isLive)).toEqual([true, true, true])
  // The texts are back as well, also of the note that was removed for good.
  expect([bin, gone, day].map(note => bodyOf(note!.id))).toEqual([
    ["text in the trash"],
    ["text gone for good"],
    ["text a day"],
  ])
})

test("a note keeps its name, and links to it their text, when another folder gets a file of that name", async () => {
  const ann = await createAccount(server, "namesakes")
  const vault = { "Orte/Trieste.md": "Hafen", "Log.md": "[[Trieste]]" }
  await importAll(ann, "obsidian", await folderOf("obsidian", vault))
  const ship = { "Schiffe/Trieste.md": "Segel" }
  await importAll(ann, "obsidian", await folderOf("obsidian", { ...vault, ...ship }))
  const notes = notesOf(ann).filter(({ class_id }) => class_id !== classIds.tag)
  // The newcomer gets its folder in its title, and the note that was here first keeps the short
  // one, to which links may already lead.
  expect(notes.map(({ title }) => title)).toEqual(["Log", "Schiffe/Trieste", "Trieste"])
  const contents = server
    .store!.db.prepare("SELECT content FROM blocks WHERE object_id = ?")
    .pluck()
  // Compares the stored content and not the text that is shown, since a link to the wrong note
  // could look the same. There is no label, so the link shows the title of its note.
  expect(JSON.parse(String(contents.get(notes[0]!.id)))).toEqual([
    { type: "wikiLink", attrs: { id: notes[2]!.id } },
  ])
})

test("minutes of two meetings on a day are no journal, and all files of a day keep their lines", async () => {
  const ann = await createAccount(server, "minutes")
  // Two folders with the same name have a file for the same day, which is what tells minutes from
  // a journal. The other two files are both taken for the day. "Regen" is in each of them, to see
  // whether one file takes the other's line.
  const vault = await folderOf("obsidian", {
    "Verein/Sitzungen/2024-09-10.md": "Kasse\n\nWahl",
    "Beruf/Sitzungen/2024-09-10.md": "Kasse",
    "Tagebuch/2024-09-10.md": "Müde\n\nRegen",
    "Journal/2024-09-10.md": "Regen\n\nFroh",
  })
  for (const _ of "12") {
    await importAll(ann, "obsidian", vault)
    const notes = notesOf(ann).filter(({ class_id }) => class_id !== classIds.tag)
    // The common line stands twice, once for each file. Were it given to both, a change in one
    // file would touch the text of the other.
    expect(notes.map(({ id, title }) => [title, ...bodyOf(id)])).toEqual([
      ["2024-09-10", "text Müde", "text Regen", "text Regen", "text Froh"],
      ["Beruf/Sitzungen/2024-09-10", "text Kasse"],
      ["Verein/Sitzungen/2024-09-10", "text Kasse", "text Wahl"],
    ])
  }
  const graph = { "journals/2024_09_10.md": "- Müde\n- Regen am Abend" }
  await importAll(ann, "logseq", await folderOf("logseq", graph))
  const day = notesOf(ann).find(({ title }) => title === "2024-09-10")!
  // Another application has the same day. Its first line is already there and isn't repeated, and
  // its second is put right below that one. The longer line doesn't replace the shorter ones,
  // which belong to other files.
  const both = ["text Müde", "text Regen am Abend", "text Regen", "text Regen", "text Froh"]
  expect(bodyOf(day.id)).toEqual(both)
})

test("a file that became a note stays one when a later import reads its name as a day", async () => {
  const ann = await createAccount(server, "late days")
  const files = { "Log/D5 M3 2024.md": "Müde", "Plan.md": "[[D5 M3 2024]]" }
  // Letters in brackets stand for themselves, so by this format the name "D5 M3 2024" means the
  // fifth day of the third month.
  const settings = JSON.stringify({ folder: "Log", format: "[D]D [M]M YYYY" })
  const known = { ...files, ".obsidian/daily-notes.json": settings }
  // The first import lacks the settings and can only make a note of the file. Then the settings
  // arrive, and at last the package has another name as well, so the note must be found without
  // the help of its name.
  for (const [vault, name] of [
    [files, "x.zip"],
    [known, "x.zip"],
    [known, "y.zip"],
  ] as const) {
    await importAll(ann, "obsidian", await folderOf("obsidian", vault), name)
    const notes = notesOf(ann).filter(({ class_id }) => class_id !== classIds.tag)
    expect(notes.map(({ id, title }) => [title, ...bodyOf(id)])).toEqual([
      ["D5 M3 2024", "text Müde"],
      ["Plan", "text <D5 M3 2024>"],
    ])
  }
})

test("an id behind the name of a file or folder is no part of it, and its lines stay apart", async () => {
  const ann = await createAccount(server, "ids")
  // Builds names with an id of 32 characters behind them: "0a" sixteen times for the first, and
  // "1a" sixteen times for the second.
  const [trip, rome] = ["Trip", "Rome"].map((name, at) => `${name} ${`${at}a`.repeat(16)}`)
  const folder = await folderOf("obsidian", {
    [`${trip}.md`]: `# Trip\n\nStatus: open\nCities: Rome? (${encodeURI(`${trip}/${rome}`)}.md)\n\n[Rome](${encodeURI(`${trip}/${rome}`)}.md), [all](${encodeURI(trip!)}.csv)`,
    [`${trip}/${rome}.md`]: "# Rome?\n\nForum",
  })
  // Such an application gives each of its exports another name.
  for (const name of ["x.zip", "x.zip", "y.zip"]) {
    await importAll(ann, "obsidian", folder, name)
    const notes = notesOf(ann).filter(({ class_id }) => class_id !== classIds.tag)
    // The title comes from the heading, which can have a question mark where the file's name has
    // none. The list of cities becomes a link within its text, without the path in brackets, and
    // the table's address becomes one too.
    expect(notes.map(({ id, title }) => [title, ...bodyOf(id)])).toEqual([
      ["Rome?", "text Forum"],
      ["Trip", "text Status: open\nCities: <Rome?>", "text <Rome>, <all>"],
    ])
  }
})

test("a folder with another name is the same one where its notes say the same", async () => {
  const ann = await createAccount(server, "renamed")
  const before = {
    "Plan.md": "Ask Ada\n\nBuy seeds",
    "Inbox.md": "Milk and bread",
    "Hub.md": "[[Plan]]",
  }
  await importAll(ann, "obsidian", await folderOf("obsidian", before), "home.zip")
  // One note has gained a line and the other has a wholly different text under the same name. The
  // first must be found again, and the second must not be mixed with the note that was here.
  const after = {
    ...before,
    "Plan.md": "Ask Ada\n\nBuy seeds\n\nDig",
    "Inbox.md": "Write the report",
  }
  const { report } = await importAll(ann, "obsidian", await folderOf("obsidian", after), "work.zip")
  // The second note can't have the title that is taken, so it gets a number, and the owner is
  // told.
  expect(report).toMatchObject({ renamedCount: 1, renamed: [{ from: "Inbox", to: "Inbox (2)" }] })
  await importAll(ann, "obsidian", await folderOf("obsidian", after), "office.zip")
  // After a third name of the package there are still just two notes called Inbox. So the numbered
  // one was recognised as well, although its title isn't the file's name.
  expect(notesOf(ann).map(({ id, title }) => [title, bodyOf(id)])).toEqual([
    ["Hub", ["text <Plan>"]],
    ["Inbox", ["text Milk and bread"]],
    ["Inbox (2)", ["text Write the report"]],
    ["Obsidian", []],
    ["Plan", ["text Ask Ada", "text Buy seeds", "text Dig"]],
  ])
})

test("a part of a folder finds its notes again, also those with one name", async () => {
  const ann = await createAccount(server, "part")
  // Every word of the short text is also in the long one. Comparing texts alone could join the
  // wrong pair, as both files are called "Plan".
  const [long, short] = ["Ask Ada about boats, seeds and wood", "Ask Ada"]
  const club = { "Club/Plan.md": long, "Club/Old/Plan.md": short }
  await importAll(ann, "obsidian", await folderOf("obsidian", club), "all.zip")
  // The same files seen from within the folder "Club", so each path lacks its first step, and one
  // text has a new line.
  const part = { "Plan.md": `${long}\n\nDig`, "Old/Plan.md": short }
  await importAll(ann, "obsidian", await folderOf("obsidian", part), "Club.zip")
  const plans = notesOf(ann).filter(({ title }) => title.endsWith("/Plan"))
  expect(plans.map(({ id, title }) => [title, ...bodyOf(id)])).toEqual([
    ["Club/Old/Plan", `text ${short}`],
    ["Club/Plan", `text ${long}`, "text Dig"],
  ])
  // The first tag of each note must still be that of its full folder, in the order of the titles
  // above.
  const tags = plans.map(({ properties }) => JSON.parse(properties).tags[0])
  const folders = ["Club/Old", "Club"].map(title => notesOf(ann).find(tag => tag.title === title)!)
  expect(tags).toEqual(folders.map(({ id }) => id))
  // The notes keep their tags, so none is made for the folder "Old".
  expect(notesOf(ann).map(({ title }) => title)).not.toContain("Old")
})

test("a long note of which only the first lines were written comes whole with the next try", async () => {
  const ann = await createAccount(server, "broken off")
  const store = server.store!
  const id = randomUUID()
  const texts = Array.from({ length: 300 }, (_, index) => `line ${index} of the note`)
  const specs = texts.map(text => ({ content: [{ type: "text" as const, text }] }))
  const note = {
    id,
    title: "Long",
    classId: classIds.page,
    properties: {},
    changedAt: "2026-01-01",
  }
  const [spaceId = ""] = spacesOfUser(store, ann.id)
  // No line has a link here, so no titles are needed to read their texts.
  const lines = importedLines(id, specs, () => undefined)
  const batch = { jobId: "job", spaceId, notes: [note], bodies: [{ objectId: id, lines }] }
  const steps = writeNotes(store, ann.id, batch)
  // Runs the steps by hand, each in a transaction of its own, and gives up as soon as the first
  // lines are stored. That leaves what a server would leave that stopped at this moment.
  while (bodyOf(id).length === 0) store.transaction(() => steps.next())
  // Makes sure that the note is really incomplete. If a single step wrote all 300 lines, the rest
  // of the test would prove nothing.
  expect(bodyOf(id).length).toBeLessThan(texts.length)
  // Starts from the beginning with the same batch. The lines that are already there have to be
  // recognised, else they would stand twice.
  finish(writeNotes(store, ann.id, batch))
  expect(bodyOf(id)).toEqual(texts.map(text => `text ${text}`))
})

test("others get their answers while a hostile note is read", async () => {
  const ann = await createAccount(server, "slow")
  // About a million characters, 17 repeated 60,000 times, with emphasis that is opened again and
  // again and never closed.
  const vault = await folderOf("obsidian", { "a.md": "**a _b [c](d) #e ".repeat(60_000) })
  const delays: number[] = []
  let last = performance.now()
  // Measures how long this process is busy at a stretch: the timer wants to run every 10
  // milliseconds, and comes late by as much as something else holds it up.
  const timer = setInterval(() => {
    const now = performance.now()
    delays.push(now - last)
    last = now
  }, 10)
  const begin = performance.now()
  await upload(ann, "obsidian", vault)
  clearInterval(timer)
  // A share of the whole time and not a fixed limit, so that a slow machine doesn't fail the test.
  // If the note were read in this thread, the longest delay would be nearly as long as the upload.
  expect(Math.max(...delays)).toBeLessThan((performance.now() - begin) / 3)
})

test("a note that is nested without end comes as text, and those beside it come, too", async () => {
  const ann = await createAccount(server, "nested")
  // Each level is indented by two more spaces than the one above, down to 300 levels.
  const items = Array.from({ length: 300 }, (_, level) => `${"  ".repeat(level)}- level ${level}`)
  const vault = await folderOf("obsidian", {
    "elements.md": `${"<div>".repeat(20_000)}inside`,
    "items.md": items.join("\n"),
    "fine.md": "all well",
  })
  const { report } = await importAll(ann, "obsidian", vault)
  expect(report.problems).toEqual([])
  const bodies = Object.fromEntries(notesOf(ann).map(({ id, title }) => [title, bodyOf(id)]))
  expect(bodies.fine).toEqual(["text all well"])
  // The elements come as the plain text that they are in the file, with what stands inside them.
  expect(bodies.elements).toEqual([expect.stringMatching(/^text (?:<div>)+inside$/)])
  // The body is read by going from parents to children, so 300 lines mean that none has lost its
  // parent.
  expect(bodies.items).toHaveLength(300)
})

test("an outliner's graph keeps its tasks and references to blocks", async () => {
  const ann = await createAccount(server, "graph")
  const id = "65a1f0aa-1111-4222-8333-444455556666"
  // Three underscores stand for the slash in a title. The lines with two colons are properties:
  // some have a meaning for the import, such as the id and the kind of list, and none of them may
  // show up as text.
  const graph = await folderOf("logseq", {
    "pages/Area___Home.md": `alias:: House\n\n- TODO paint\n  id:: ${id}\n  collapsed:: true\n\t- blue\n\t  logseq.order-list-type:: number\n- DONE sweep\n- id:: ${id.replace("65", "66")}\n  rest\n- ![](../assets/cat.png){:height 9, :width 9}`,
    "assets/cat.png": png,
    "journals/2024_01_05.md": `- see ((${id})) in [[House]] on [[Friday, 05.01.2024]]`,
    "logseq/config.edn":
      ';; :journal/page-title-format "E"\n{:journal/page-title-format "EEEE, dd.MM.yyyy"}',
  })
  await importAll(ann, "logseq", graph)
  const notes = notesOf(ann)
  const home = notes.find(({ title }) => title === "Area/Home")!
  // An item that begins with its id keeps only the text below it. The blue line is numbered
  // because of its property and a child because of its tab.
  expect(bodyOf(home.id)).toEqual([
    "todo paint",
    "  numbered blue",
    "done sweep",
    "text rest",
    "image ",
  ])
  const paint = server
    .store!.db.prepare("SELECT id FROM blocks WHERE object_id = ? AND kind = 'todo'")
    .pluck()
    .get(home.id)
  const day = notes.find(({ title }) => title === "2024-01-05")!
  expect(day.class_id).toBe("RootDailyNote")
  // The reference leads to the very block of the task. The first line of the settings is commented
  // out, so the longer date format is the one that counts, and the link's text is written in it.
  expect(bodyOf(day.id)).toEqual([`text see <${paint}> in <House> on <Friday, 05.01.2024>`])
})

test("callouts and quotes are one block with all their lines", async () => {
  const ann = await createAccount(server, "quotes")
  // The first callout has a title, the second has none, and the third place only looks like one,
  // as it is within code. The other file has code with an empty line in a callout, brackets
  // without a known kind, and code that is never closed.
  const vault = await folderOf("obsidian", {
    ".obsidian/app.json": "{}",
    "a.md":
      "> [!warning]- Lease\n> It **ends**.\n>\n> - [ ] call\n\n> [!tip]\n> Use jam\n> and salt\n\n> One\n> Two\n\n```\n> [!tip] a\n> b\n```",
    "c.md":
      "> [!tip]\n> ```\n> x\n>\n> y\n> ```\n\nBetween\n\n> [!tip]\n> - one\n> - two\n\n> [!Check this]\n\n> [!tip]\n> ```\n> open\n\nAfter",
  })
  await importAll(ann, "obsidian", vault)
  const graph = await folderOf("logseq", {
    "pages/d.md": "- #+BEGIN_TIP\n  ```\n  x\n  ```\n  #+END_TIP\n- after",
    "pages/b.md":
      "- #+BEGIN_QUOTE\n  One\n  Two\n  #+END_QUOTE\n- #+BEGIN_TIP\n  Jam\n  #+END_TIP\n- > a\n  > b",
  })
  await importAll(ann, "logseq", graph)
  const [a, b, c, d] = ["a", "b", "c", "d"].map(
    title => notesOf(ann).find(note => note.title === title)!,
  )
  // The title and the text share one block, while a task below them becomes a child. The mark of a
  // quote within code stays as it is.
  expect(bodyOf(a!.id)).toEqual([
    "callout Lease\nIt ends.",
    "  todo call",
    "callout Use jam\nand salt",
    "quote One\nTwo",
    "code > [!tip] a\n> b",
  ])
  expect(bodyOf(b!.id)).toEqual(["quote One\nTwo", "callout Jam", "quote a\nb"])
  // Code that isn't closed ends with its callout, so the text after it is free again. The brackets
  // with an unknown word are kept as a quote, with nothing lost.
  expect(bodyOf(c!.id)).toEqual([
    "callout ",
    "  code x\n\ny",
    "text Between",
    "callout ",
    "  bullet one",
    "  bullet two",
    "quote [!Check this]",
    "callout ",
    "  code open",
    "text After",
  ])
  // The callout itself is empty, as its only content is code, which becomes a child.
  expect(bodyOf(d!.id)).toEqual(["callout ", "  code x", "text after"])
})

test("drawings keep their pictures, also those of Markdown files", async () => {
  const ann = await createAccount(server, "draws")
  // A drawing with one text and one picture. The picture is named by a file id, and its data are
  // either in the drawing itself or in a separate file.
  const scene = (fileId: string, files = {}) =>
    JSON.stringify({
      elements: [
        { id: "t", type: "text", text: "hello" },
        { id: "i", type: "image", fileId },
      ],
      files,
    })
  const fileId = "ab".repeat(20)
  const dataURL = `data:image/png;base64,${png.toString("base64")}`
  const packed = lzString.compressToBase64(scene(fileId))
  const vault = await folderOf("obsidian", {
    "One.excalidraw": scene("x", { x: { dataURL } }),
    "sub/Two.excalidraw.md": `---\nexcalidraw-plugin: parsed\n---\n==⚠  Switch to EXCALIDRAW VIEW ⚠==\n\nMine\n\n# Excalidraw Data\n## Embedded Files\n${fileId}: [[cat.png]]\n%%\n## Drawing\n\`\`\`compressed-json\n${packed}\n\`\`\`\n%%`,
    "cat.png": png,
    "Note.md": "![[Two.excalidraw]]",
  })
  await importAll(ann, "obsidian", vault)
  const notes = notesOf(ann)
  expect(notes.map(({ title }) => title)).toEqual(["Note", "Obsidian", "One", "Two", "sub"])
  // Embeds by the name that the link has, although the note's title has lost the ending.
  expect(bodyOf(notes[0]!.id)).toEqual(["embed <Two.excalidraw>"])
  expect(bodyOf(notes[3]!.id)).toEqual(["diagram ", "text Mine"])
  const find = server
    .store!.db.prepare<[string], string>(
      "SELECT props FROM blocks WHERE object_id = ? AND kind = 'diagram'",
    )
    .pluck()
  // The pictures are called by the hash of their content. Both drawings have the same picture, so
  // they must end with the same id, whatever it was called in their files.
  const pngId = createHash("sha256").update(png).digest("hex")
  for (const { id } of notes.slice(2, 4)) {
    const { assetId, ...props } = JSON.parse(find.get(id)!)
    // The words of the drawing are kept beside it in the block. The assetId is taken out first,
    // since it differs for each drawing.
    expect(props).toEqual({ fileIds: [pngId], text: "hello" })
    const url = `${server.url}/api/assets/${assetId}/content`
    const stored = await (await fetch(url, { headers: { cookie: ann.cookie } })).json()
    // The stored drawing itself must use the new id as well, or it would look for its picture
    // under a name that doesn't exist here.
    expect(stored).toMatchObject({ type: "excalidraw", elements: [{ id: "t" }, { fileId: pngId }] })
  }
})

test("links keep their note, whether its file is too long or gone at one of two imports", async () => {
  // One line more than a note may have.
  const long = "- x\n".repeat(maxNoteLines + 1)
  const linked = "[[Log]] and [more](sub/Log.md)"
  const bring = async (account: TestAccount, log: string | null) => {
    // With null the folder has no such file at all, but the links to it are still there.
    const files = { ...(log && { "sub/Log.md": log }), "a.md": linked }
    const { report } = await importAll(account, "obsidian", await folderOf("obsidian", files))
    const notes = notesOf(account).filter(({ class_id }) => class_id !== classIds.tag)
    const problems = report.problems.map(({ code }: { code: string }) => code)
    return [problems, ...notes.map(({ id, title }) => [title, ...bodyOf(id)])]
  }
  const later = await createAccount(server, "later")
  // The note exists because a link names it, but it has no text. The link by the file's path can't
  // be resolved to a note yet, so it stays as it was written, and the owner is told of both.
  expect(await bring(later, long)).toEqual([
    ["note_too_long", "file_not_moved"],
    ["Log"],
    ["a", "text <Log> and [more](sub/Log.md)"],
  ])
  const all = ["text <Log> and <more>"]
  // The next import has a file that fits. It fills the empty note instead of making a second one,
  // and the other link starts to work.
  expect(await bring(later, "- x")).toEqual([[], ["Log", "bullet x"], ["a", ...all]])

  const earlier = await createAccount(server, "earlier")
  const notes = [
    ["Log", "bullet x"],
    ["a", ...all],
  ]
  expect(await bring(earlier, "- x")).toEqual([[], ...notes])
  // The other way round: the note has its text already, so a file that is too long, or none, takes
  // nothing away and breaks neither link.
  expect(await bring(earlier, long)).toEqual([["note_too_long"], ...notes])
  expect(await bring(earlier, null)).toEqual([[], ...notes])
})

test("memos go into the journal", async () => {
  const ann = await createAccount(server, "memos")
  const memo = (time: string, content: string) =>
    `<div class="memo"><div class="time">${time}</div><div class="content">${content}</div><div class="files"></div></div>`
  // The later memo comes first in the page, to see that the day is ordered by time.
  const page = `<html><style>p{}</style><body>${memo("2024-02-01 18:00:00", "<p>Later</p>")}${memo("2024-02-01 08:30:00", "<p>A &amp; <strong>b</strong> #x</p><p>2. more</p><ol><li><p><u>One</u></p></li><li><p>two</p></li></ol><ul><li>dot</li></ul>")}</body></html>`
  await importAll(ann, "flomo", await zipOf({ "export/index.html": page }))
  const [day] = notesOf(ann)
  expect(day!.title).toBe("2024-02-01")
  // The first paragraph gets the time and the others become its children. A paragraph that starts
  // with a number remains text, while items of a numbered list are numbered.
  expect(bodyOf(day!.id)).toEqual([
    "text 08:30 A & b <x>",
    "  text 2. more",
    "  numbered One",
    "  numbered two",
    "  text dot",
    "text 18:00 Later",
  ])
})

test("what is damaged, dangerous or something else is refused by its reason", async () => {
  const ann = await createAccount(server, "refused")
  const vault = await folderOf("obsidian", { "a.md": "x".repeat(50), "b.md": randomBytes(999) })
  // Overwrites a hundred bytes within the second file. Its content is random and hardly gets
  // smaller by packing, so these bytes belong to its data and not to the list of files.
  const damaged = Buffer.from(vault)
  damaged.fill(7, vault.indexOf("b.md") + 100, vault.indexOf("b.md") + 200)
  // Changes the name in the finished package. Both names have eight characters and latin1 keeps
  // every byte, so all positions in the package still fit.
  const unsafe = Buffer.from(
    (await folderOf("obsidian", { "aaaaa.md": "x" }))
      .toString("latin1")
      .replaceAll("aaaaa.md", "../aa.md"),
    "latin1",
  )
  // Each case must fail at its own check: a package that is cut off lacks its end, with the list
  // of files, and 80 million equal bytes pack into very few.
  const cases: readonly (readonly [string, Buffer, string])[] = [
    ["obsidian", damaged, "bad_zip"],
    ["obsidian", vault.subarray(0, 300), "not_zip"],
    ["obsidian", unsafe, "unsafe_path"],
    ["obsidian", await zipOf({ "a.md": "x" }), "not_obsidian_vault"],
    ["obsidian", await folderOf("obsidian", { "a.pdf": "x" }), "empty_package"],
    [
      "obsidian",
      await folderOf("obsidian", { "a.md": Buffer.alloc(80_000_000) }),
      "suspicious_compression",
    ],
    ["plenk-os", await zipOf({ "manifest.json": "{}" }), "not_plenkos_export"],
    ["flomo", await zipOf({ "a.txt": "x" }), "not_flomo_export"],
    ["tamblesorin", Buffer.from('[{"_id":1,"noteContent":""}]'), "format_unknown"],
  ]
  for (const [source, content, reason] of cases) {
    // All cases use one account. A rejected import doesn't count as active, so the next one can
    // begin at once and replaces it.
    const { status, error } = await upload(ann, source, content)
    expect([source, status, error]).toEqual([source, "rejected", reason])
  }
  expect(notesOf(ann)).toEqual([])
})

test("of two imports that begin at the same moment one is refused", async () => {
  const ann = await createAccount(server, "twice")
  // Leaves a rejected import behind. Both requests below then have something to clear away first,
  // which is when they could get in each other's way.
  await upload(ann, "flomo", Buffer.from("no package"))
  const file = { source: "flomo", fileName: "v.zip", size: 1 }
  const answers = await Promise.all([request(ann, "", file), request(ann, "", file)])
  expect(answers.map(({ status }) => status).sort()).toEqual([200, 409])
})

test("an upload in parts is the account's own, and must be whole", async () => {
  const [ann, bob] = [await createAccount(server, "parts"), await createAccount(server, "thief")]
  // Ten bytes more than one part holds, so the upload has two parts and the second has exactly ten
  // bytes.
  const size = partBytes + 10
  const { id } = await request(ann, "", { source: "obsidian", fileName: "v.zip", size })
  const put = (account: TestAccount, part: number, bytes: number) =>
    fetch(`${server.url}/api/imports/${id}/parts/${part}`, {
      method: "PUT",
      headers: { cookie: account.cookie },
      body: new Uint8Array(bytes),
    })
  // Another account gets the same answer as for an import that doesn't exist, so it doesn't learn
  // that there is one.
  expect((await put(bob, 2, 10)).status).toBe(404)
  expect(await request(bob, `/${id}/cancel`, {})).toMatchObject({ status: 404 })
  // One byte too many is refused, and so is a third part of two. The second part may come before
  // the first.
  expect((await put(ann, 2, 11)).status).toBe(400)
  expect((await put(ann, 3, 10)).status).toBe(404)
  const etag = (await put(ann, 2, 10)).headers.get("etag")
  expect(await request(ann, `/${id}/parts`)).toMatchObject({ parts: [{ partNumber: 2, etag }] })
  const parts = [{ partNumber: 2, etag }]
  // The list agrees with what has arrived, but one of the two parts is still to come.
  expect(await request(ann, `/${id}/complete`, { parts })).toMatchObject({ error: "incomplete" })
  const second = await request(ann, "", { source: "flomo", fileName: "v.zip", size: 1 })
  expect(second).toMatchObject({ error: "import_running" })
  expect(await request(ann, `/${id}/cancel`, {})).toMatchObject({ status: 200 })
  // Cancelling leaves no row, so the account can begin another import.
  expect(rowOf(id)).toBeUndefined()
})

test("a server that has lost a package asks for it again, and keeps none without an import", async () => {
  const ann = await createAccount(server, "lost")
  const content = await folderOf("obsidian", { "a.md": "one" })
  const { id } = await upload(ann, "obsidian", content)
  // Packages lie beside the database, each under the id of its import.
  const folder = join(dirname(server.database), "imports")
  const left = join(folder, `${randomUUID()}.package`)
  // One rename makes both cases: an import without its package, and a package without an import.
  await rename(join(folder, `${id}.package`), left)
  resumeImports(server.store!)
  // Looked at without waiting, so the file must be gone by the time the call returns.
  expect(existsSync(left)).toBe(false)
  // The row still says that the import is ready, so the loss is only noticed when the writing
  // begins.
  await request(ann, `/${id}/confirm`, {})
  expect(await waitFor(id, "rejected", "failed")).toMatchObject({
    status: "rejected",
    error: "package_gone",
  })
  expect((await importAll(ann, "obsidian", content)).status).toBe("done")
})

test("an import that ended on a full disk can be continued once there is space", async () => {
  const fay = await createAccount(server, "Fay")
  const { id } = await upload(fay, "obsidian", await folderOf("obsidian", { "a.md": "text" }))
  const { db } = server.store!
  // Lets no row be changed while its import is being written. The confirmation still gets through,
  // since the row is "ready" before that change, but afterwards neither an end nor a failure can
  // be stored.
  db.exec(`CREATE TEMP TRIGGER full BEFORE UPDATE ON import_jobs WHEN old.status = 'importing'
    BEGIN SELECT raise(ABORT, 'full'); END`)
  const logged = vi.spyOn(console, "error").mockImplementation(() => {})
  await request(fay, `/${id}/confirm`, {})
  const failure = ["[import]", id, expect.anything()]
  await vi.waitFor(() => expect(logged).toHaveBeenCalledWith(...failure), { timeout: 50_000 })
  logged.mockRestore()
  // The failure couldn't be stored either, so the row still claims that the import goes on.
  expect(rowOf(id)?.status).toBe("importing")
  db.exec("DROP TRIGGER full")
  // Nobody asks for this: once rows can be changed again, the server stores the failure by itself.
  expect(await waitFor(id, "failed")).toMatchObject({ error: "server_error" })
  // The import was confirmed before it failed, so it goes straight on with writing and needs no
  // second confirmation.
  await request(fay, `/${id}/continue`, {})
  await waitFor(id, "done")
})

test("a folder comes again after a loss, though somebody has taken the ids of its notes and tags", async () => {
  const [owner, stranger] = [
    await createAccount(server, "Olga"),
    await createAccount(server, "Mal"),
  ]
  const spaceId = spaceOf(server.store!, { ...owner, name: "" })
  const data = {
    space_id: spaceOf(server.store!, { ...stranger, name: "" }),
    ...{ title: "Taken", class_id: classIds.concept, properties: "{}" },
  }
  // These ids are computed from the space, the source, the name of the package and the path, so
  // anybody who knows those can work them out in advance. The name must be the one that importAll
  // uses by default.
  const ids = [
    importedId(spaceId, "obsidian", "x.zip", "Boat.md"),
    importedId(spaceId, classIds.tag, "sea"),
  ]
  await edit(
    stranger,
    ids.map(id => ({ op: "PUT", table: "objects", id, data })),
  )
  const folder = await folderOf("obsidian", { "Boat.md": "oars #sea" })
  // The first import has to choose other ids, as the computed ones are in a space of somebody
  // else. The second must find the notes under those ids again, and make no further ones.
  for (const _ of ["first", "second"]) {
    expect((await importAll(owner, "obsidian", folder)).status).toBe("done")
    const notes = notesOf(owner)
    expect(notes.map(({ title }) => title)).toEqual(["Boat", "Obsidian", "sea"])
    expect(bodyOf(notes[0]!.id)).toEqual(["text oars <sea>"])
  }
})

test("a small import comes in while a large one goes on", async () => {
  const [busy, other] = [
    await createAccount(server, "Busy"),
    await createAccount(server, "Patient"),
  ]
  const lines = Array.from({ length: 9000 }, (_, index) => `- line ${index}`).join("\n")
  // 20 notes of 9000 lines are 180,000 lines, enough to be still busy when the small import is
  // done.
  const many = Object.fromEntries(Array.from({ length: 20 }, (_, n) => [`${n}.md`, lines]))
  const large = await upload(busy, "obsidian", await folderOf("obsidian", many))
  await request(busy, `/${large.id}/confirm`, {})
  const small = await folderOf("obsidian", { "a.md": "one" })
  expect((await importAll(other, "obsidian", small)).status).toBe("done")
  // Proves that the small import didn't simply wait for the large one to end. The test doesn't
  // wait for that end either.
  expect(rowOf(large.id)?.status).toBe("importing")
})
