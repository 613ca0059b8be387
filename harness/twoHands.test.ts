/*
 * Lets two or three devices edit the same notes, often while one is offline, and checks that they
 * end with the same lines and that no text is lost. A test creates a note on one device, opens it
 * on the others, and then writes, saves and reconnects in a fixed order, which decides whose text
 * reaches the server first. The waits between these steps keep that order firm. Devices also
 * change lines on their own when news arrives, so ids, carets and texts are read again after each
 * wait. Several tests set `mergeBusy` to hold a page back while its database is already further
 * on.
 */
import { expect, test } from "vitest"
import { treeKey } from "#model/blocks/block.ts"
import { contentPlainText, textToContent } from "#model/content/contentText.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { TreeOp } from "#model/ops/treeOp.ts"
import { defaultMergeChoices } from "#model/snapshots/mergePlan.ts"
import { pause } from "#shared/lib/pause.ts"
import {
  createNote,
  line,
  linesOf,
  openOn,
  settle,
  shows,
  stateOf,
  topBlocks,
  write,
} from "./openNotes.ts"
import type { TestClient } from "./testClient.ts"
import { testDevices } from "./testDevices.ts"
import { waitUntil } from "./waitUntil.ts"

const { openDevices, reopen } = testDevices()

/**
 * The pane has to show the note before the caret can be in it. `type` relies on both, as it writes
 * to the pane "main" in the line of the caret.
 */
const putCaret = ({ data }: TestClient, objectId: string, id: string) => {
  data.setPane("main", { objectId, scope: null })
  data.setEditing({ pane: "main", id, caret: "end" })
}

/** Replaces the text of the line that has the caret, like the editor. */
const type = (client: TestClient, text: string) => {
  // The id is asked for at each call, since the caret may have moved with its words into another
  // line. Without an earlier `putCaret` this throws.
  const { id } = stateOf(client).editing!
  client.data.dispatch({ type: "setContent", id, content: textToContent(text) }, undefined, "main")
}

/**
 * Whether a notice tells of a conflict. Other notices may appear, such as that a note was merged.
 */
const isToldOfConflict = ({ data }: TestClient) =>
  data.noticeStore.getState().items.some(({ code }) => code === "notices.conflict")

test("whoever types on in an empty line in which the phone has written keeps both texts", async () => {
  const [laptop, phone] = await openDevices()
  const note = await createNote(laptop, "Diary", line("morning"), line(""))
  await openOn([laptop, phone], note)
  const [, blank] = topBlocks(laptop, note)
  putCaret(laptop, note, blank!)
  // The laptop is up to date and its line still empty when it goes offline, so it learns of the
  // phone's text only after it has come back.
  await settle(laptop)
  laptop.goOffline()
  write(phone, note, blank!, "call Tom")
  await settle(phone)
  // Not awaited, so that the typing below goes on while the laptop connects and receives the
  // phone's text.
  const back = laptop.goOnline()
  let text = "it"
  for (const word of "rains all day and I stay at home to write this long letter to you".split(
    " ",
  )) {
    text += ` ${word}`
    // Each call sets the whole text so far, as the editor does. Had the line taken in the phone's
    // words, the next call would overwrite them.
    type(laptop, text)
    // The 15 words take about a second and a half, so the news can arrive in the midst of them.
    await pause(100)
  }
  await back
  const all = ["morning", "call Tom", text]
  await shows(laptop, note, ...all)
  await shows(phone, note, ...all)
  const { editing } = stateOf(laptop)
  // The caret has gone along with the typed words into the third line, below the one with the
  // phone's text.
  expect(editing!.id).toBe(topBlocks(laptop, note)[2])

  // Deleting the phone's text must leave the other one, which shows that they are two separate
  // blocks.
  phone.data.dispatch({ type: "delete", ids: [topBlocks(phone, note)[1]!] }, undefined, {
    objectId: note,
  })
  await shows(phone, note, "morning", text)
  await shows(laptop, note, "morning", text)
  expect([isToldOfConflict(laptop), isToldOfConflict(phone)]).toEqual([false, false])
})

/** Types at the end of the line that has the caret. */
const typeOn = (client: TestClient, note: string, text: string) => {
  // Starts from what the line shows now, so that a text that has arrived from the other device is
  // continued. "We go" and " to the" give "We go to the".
  const { id } = stateOf(client).editing!
  const { content } = stateOf(client).trees.get(note)!.blocks.get(id)!
  type(client, contentPlainText(content) + text)
}

test("whoever begins a line at the laptop, goes on on the phone and comes back has one line", async () => {
  const [laptop, phone] = await openDevices()
  const note = await createNote(laptop, "Plan", line(""))
  await openOn([laptop, phone], note)
  const [id] = topBlocks(laptop, note) as [string]
  putCaret(laptop, note, id)
  const begunAt = Date.now()
  typeOn(laptop, note, "We go")
  await shows(phone, note, "We go")
  putCaret(phone, note, id)
  // The caret is in the line on both devices, since neither user has left it.
  let text = "We go"
  let shownAt = 0
  // The next words are typed only when the other device shows the previous ones. So each turn
  // starts from the full text, and the line grows to "We go to the lake with Ada early" with no
  // turn overwriting another.
  for (const [client, other, words] of [
    [phone, laptop, " to the"],
    [phone, laptop, " lake"],
    [laptop, phone, " with Ada"],
    [phone, laptop, " early"],
  ] as const) {
    typeOn(client, note, words)
    text += words
    await shows(other, note, text)
    // Keeps the time of the first round only, when the phone's words appear in the line in which
    // the laptop has just typed.
    shownAt ||= Date.now()
  }
  // The line must not change while the user only pauses between two words.
  expect(shownAt - begunAt).toBeGreaterThan(5000)
  await settle(phone)
  expect([isToldOfConflict(laptop), isToldOfConflict(phone)]).toEqual([false, false])
})

test("whoever is answered at once in a line sees the answer, also when nothing came from the server before", async () => {
  const [laptop, phone] = await openDevices()
  const note = await createNote(laptop, "Plan", line("We go"))
  await openOn([laptop, phone], note)
  const [id] = topBlocks(laptop, note) as [string]
  write(laptop, note, id, "We go home")
  await shows(phone, note, "We go home")
  putCaret(phone, note, id)
  phone.goOffline()
  typeOn(phone, note, " at six")
  // The words are now in the phone's own database, but can't be sent yet.
  await phone.data.flushSaves()
  await pause(1000)
  // The phone reads its database again only when both texts are there.
  phone.data.outlineStore.setState({ mergeBusy: true })
  await phone.goOnline()
  await shows(laptop, note, "We go home at six")
  // Changes an earlier word in the line in which the phone's caret rests, so the answer can't be
  // taken for an addition at the end.
  write(laptop, note, id, "We go out at six")
  await settle(laptop)
  await pause(1000)
  // From here on the page may read the database, which already has its own words and the answer to
  // them.
  phone.data.outlineStore.setState({ mergeBusy: false })
  await shows(phone, note, "We go out at six")
  // `typeOn` continues the line as the page shows it. Had the page missed the answer, this would
  // send "home" again and undo the laptop's change.
  typeOn(phone, note, " sharp")
  await shows(laptop, note, "We go out at six sharp")
  await settle(phone)
  expect([isToldOfConflict(laptop), isToldOfConflict(phone)]).toEqual([false, false])
})

test("a caret that rests keeps its line, and words that the server has set aside", async () => {
  const [laptop, phone] = await openDevices()
  const note = await createNote(laptop, "Plan", line("boat"), line("tent"), line(""))
  await openOn([laptop, phone], note)
  const [boat, tent, blank] = topBlocks(laptop, note) as [string, string, string]

  // First case: both write into an empty line. The laptop types before it has seen the phone's
  // words, so both texts stay, each in its own line.
  putCaret(laptop, note, blank)
  write(phone, note, blank, "call Tom")
  await settle(phone)
  type(laptop, "it rains")
  await shows(laptop, note, "boat", "tent", "call Tom", "it rains")

  // Second case: the phone deletes the line in which the laptop's caret rests. As the laptop types
  // on, the line must exist again on both.
  putCaret(laptop, note, tent)
  phone.data.dispatch({ type: "delete", ids: [tent] }, undefined, { objectId: note })
  await settle(phone)
  typeOn(laptop, note, " for two")
  const rest = ["tent for two", "call Tom", "it rains"]
  await shows(phone, note, "boat", ...rest)

  // Third case: both change a line that already had a text. Here one text is set aside with a
  // notice, where the empty line above became two.
  putCaret(laptop, note, boat)
  laptop.goOffline()
  write(phone, note, boat, "boat of Tim")
  await settle(phone)
  typeOn(laptop, note, " and sails")
  // Saves the laptop's words before it reconnects, so that they meet the phone's version, which is
  // already on the server.
  await laptop.data.flushSaves()
  await laptop.goOnline()
  await waitUntil(() => isToldOfConflict(laptop), "the notice")
  // Longer than the five seconds for which a line is held after typing in the test with Ada. Even
  // then the line must not change under a resting caret.
  await pause(7000)
  expect(linesOf(laptop, note)).toEqual(["boat and sails", ...rest])
  // Once the caret has left, the line may take the text that the server has kept.
  laptop.data.setEditing(null)
  await shows(laptop, note, "boat of Tim", ...rest)
})

test("what was written in days offline comes whole, also when answers are lost on the way", async () => {
  // This is the laptop before its page is killed. The page opened later from the same device is
  // the one called `laptop`.
  const [left, phone] = await openDevices()
  const note = await createNote(left, "Diary", line("morning"), line(""))
  await openOn([left, phone], note)
  const [, blank] = topBlocks(left, note)
  left.goOffline()
  const edit = (client: TestClient, op: TreeOp) =>
    client.data.dispatch(op, undefined, { objectId: note })
  // Fills the empty line, adds two lines after it and indents the first of them. On the phone this
  // gives "morning", "call Tom", "-today", "then". The saves in between make it more than one
  // change to send.
  const writeOn = async (client: TestClient, text: string, under: string) => {
    write(client, note, blank!, text)
    await client.data.flushSaves()
    edit(client, { type: "insertAfter", afterId: blank!, blocks: [line(under), line("then")] })
    // The top lines are now "morning", the filled one, the new one and "then", so index 2 is the
    // first new line.
    edit(client, { type: "indent", ids: [topBlocks(client, note)[2]!] })
    await client.data.flushSaves()
  }
  await writeOn(phone, "call Tom", "today")
  // The phone's version is on the server before the laptop reconnects, so its lines come first in
  // the result.
  await settle(phone)
  await writeOn(left, "a trip", "tickets")
  // The laptop's lines have been saved but not sent, so the reopened page can know them from its
  // database only.
  left.kill()
  // Opened offline, so that nothing is uploaded before the first answer is lost.
  const laptop = await reopen(left, { isOffline: true })
  await openOn([laptop], note)
  // The laptop doesn't learn what became of its upload and has to send it again. Repeating it
  // three times must not double any line.
  for (let answers = 0; answers < 3; answers++) {
    void laptop.goOnline()
    await laptop.network.loseAnswerTo("/api/sync/upload")
  }
  await laptop.goOnline()
  const all = ["morning", "call Tom", "-today", "a trip", "-tickets", "then", "then"]
  const isWhole = (client: TestClient) =>
    waitUntil(() => [...linesOf(client, note)].sort().join() === [...all].sort().join())
  await isWhole(laptop)
  await isWhole(phone)
  // Both devices must agree on the order, and each group must have stayed together with its
  // indented line.
  expect(linesOf(laptop, note)).toEqual(linesOf(phone, note))
  expect(linesOf(phone, note)).toEqual(all)
})

/**
 * In the laptop's database the words have moved to a line of their own, but its page still shows
 * the old one.
 */
const leaveLineUnseen = async (
  beforeLooking: (laptop: TestClient, note: string) => unknown = () => {},
) => {
  const [laptop, phone] = await openDevices()
  const note = await createNote(laptop, "Diary", line("morning"), line(""))
  await openOn([laptop, phone], note)
  const [, blank] = topBlocks(laptop, note) as [string, string]
  laptop.goOffline()
  // The laptop's words are saved in the empty line while offline. The phone's reach the server
  // first, so the laptop's have to move when it reconnects.
  write(laptop, note, blank, "it rains")
  await laptop.data.flushSaves()
  write(phone, note, blank, "call Tom")
  await settle(phone)
  // Meanwhile the page doesn't read the database again.
  const { setState } = laptop.data.outlineStore
  // Has to be set before the laptop goes online, or its page would follow the database at once and
  // the gap between them would be lost.
  setState({ mergeBusy: true })
  await laptop.goOnline()
  await settle(laptop)
  // Runs while the page is still behind its database, for what has to happen in just that state.
  await beforeLooking(laptop, note)
  // The page may catch up from now on, so a test has to act right after this to still meet the old
  // line.
  setState({ mergeBusy: false })
  return { laptop, phone, note, blank }
}

test("whoever deletes a line, finds its words again in one of their own and goes on there keeps them", async () => {
  const { laptop, phone, note, blank } = await leaveLineUnseen()
  // On the page this line says "it rains", while in the database it already holds "call Tom". The
  // deletion must not take the phone's text with it.
  laptop.data.dispatch({ type: "delete", ids: [blank] }, undefined, { objectId: note })
  // After the deletion the page has only "morning" left, so the second place is empty until the
  // moved words appear.
  const ownLine = () => topBlocks(laptop, note)[1]
  await waitUntil(() => ownLine() !== undefined, "the own line")
  write(laptop, note, ownLine()!, "it rains all day")
  await settle(laptop)
  for (const device of [laptop, phone]) {
    await shows(device, note, "morning", "call Tom", "it rains all day")
  }
})

test("whoever undoes a text, finds it again in a line of its own and writes in both lines keeps both", async () => {
  const { laptop, phone, note, blank } = await leaveLineUnseen()
  // Empties the line as an undo would. The page takes it for its own text, though the database has
  // the phone's there.
  write(laptop, note, blank, "")
  // The line with the old id is still the second one, so the moved words show up as the third.
  const ownLine = () => topBlocks(laptop, note)[2]
  await waitUntil(() => ownLine() !== undefined, "the own line")
  write(laptop, note, blank, "it snows")
  write(laptop, note, ownLine()!, "it rains all day")
  await settle(laptop)
  await settle(phone)
  for (const device of [laptop, phone]) {
    // "it snows" was typed into the line that belongs to the phone's text, so it needs a line of
    // its own too. With "morning" and the two other texts that makes four.
    await waitUntil(() => linesOf(device, note).length === 4, "four lines")
    // Sorted, because this test asks only that no text is lost and leaves the order open.
    expect(linesOf(device, note).toSorted()).toEqual([
      "call Tom",
      "it rains all day",
      "it snows",
      "morning",
    ])
  }
})

/**
 * The first block without content, in the order of the map. It throws if there is none, so it has
 * to be called before the line is filled.
 */
const blankOf = (client: TestClient, key: string): string =>
  [...stateOf(client).trees.get(key)!.blocks.values()].find(({ content }) => !content.length)!.id

test("a template's empty line that two devices fill has a line for each", async () => {
  const [a, b] = await openDevices()
  for (const { data } of [a, b]) await data.loadSpaceId()
  const template = a.data.newObjectRecord("Day", classIds.template, {
    templateFor: classIds.dailyNote,
  })
  // The template is a heading with one empty line below it, and this line is the one both devices
  // will fill.
  const specs = [{ ...line("Today", line("")), kind: "h2" as const }]
  await a.data.persistNewObject(template, specs)
  await a.data.setDefaultTemplate(classIds.dailyNote, template.id)
  await openOn([a, b], template.id)
  // The second device needs the template before it goes offline, as it has to make the day's note
  // from it by itself.
  await b.data.defaultTemplates.load()
  b.goOffline()
  const day = await a.data.ensureDailyNote()
  // Both have made the note on their own and still get the same id, so later it is one note and
  // not two.
  expect(await b.data.ensureDailyNote()).toBe(day)
  for (const [client, text] of [
    [a, "finish the report"],
    [b, "buy bread"],
  ] as const) {
    await client.data.openNote(day)
    write(client, day, blankOf(client, day), text)
    await client.data.flushSaves()
  }
  await settle(a)
  await b.goOnline()
  for (const client of [a, b]) {
    // Both texts are indented below the one heading. The first device's comes first, as it reached
    // the server before the other reconnected.
    await shows(client, day, "Today", "-finish the report", "-buy bread")
  }
})

test("a later day that two devices began is whole soon after they meet", async () => {
  const [laptop, phone] = await openDevices()
  const date = "2031-05-05"
  phone.goOffline()
  for (const client of [laptop, phone]) {
    const { data } = client
    data.startRemoteRefresh()
    // Each device begins the day by itself, the phone without a connection, so there are two first
    // lines to bring together.
    const day = await data.ensureDailyNote(date)
    await data.openNote(day)
    write(client, day, topBlocks(client, day)[0]!, client === laptop ? "pack" : "call Tom")
    await data.flushSaves()
  }
  // The laptop's day is on the server before the phone reconnects, which puts "pack" before "call
  // Tom".
  await settle(laptop)
  await phone.goOnline()
  for (const client of [laptop, phone]) {
    const day = client.data.findDailyNote(date)!
    await client.data.openNote(day)
    await shows(client, day, "pack", "call Tom")
  }
})

test("pictures that two devices put into the same empty line are both there", async () => {
  const devices = await openDevices()
  const [a, b] = devices
  const note = await createNote(a, "Trip", line(""))
  await openOn(devices, note)
  const [blank] = topBlocks(a, note)
  // Puts the picture into the empty line. It takes the place of that line, so in the end there are
  // two blocks and no empty one.
  const addPicture = ({ data }: TestClient, assetId: string) => {
    data.setPane("main", { objectId: note, scope: null })
    const blocks = [{ kind: "image", content: [], props: { assetId } }] as const
    data.dispatch({ type: "insertMedia", id: blank!, blocks }, undefined, "main")
  }
  b.goOffline()
  addPicture(a, "from a")
  // The first picture is on the server before the other device connects, hence the fixed order in
  // the last check.
  await settle(a)
  addPicture(b, "from b")
  await b.data.flushSaves()
  await b.goOnline()
  const picturesOf = (client: TestClient) =>
    topBlocks(client, note).map(id => stateOf(client).trees.get(note)!.blocks.get(id)!.props)
  for (const device of devices) {
    await waitUntil(() => topBlocks(device, note).length === 2, "both pictures")
    expect(picturesOf(device)).toEqual([{ assetId: "from a" }, { assetId: "from b" }])
  }
})

test("whoever undoes a picture, finds it again in a line of its own and captions it leaves the other one alone", async () => {
  const [laptop, phone] = await openDevices()
  const note = await createNote(laptop, "Trip", line("today"), line(""))
  await openOn([laptop, phone], note)
  const [, blank] = topBlocks(laptop, note) as [string, string]
  // Both devices put their picture into the block with the same id, so one of them has to move to
  // another line.
  const put = ({ data }: TestClient, picture: string) => {
    const blocks = [{ kind: "image" as const, content: [], props: { assetId: picture } }]
    data.dispatch({ type: "insertMedia", id: blank, blocks }, undefined, { objectId: note })
  }
  laptop.goOffline()
  put(laptop, "sea")
  await laptop.data.flushSaves()
  put(phone, "hills")
  await settle(phone)
  const { setState } = laptop.data.outlineStore
  setState({ mergeBusy: true })
  await laptop.goOnline()
  await settle(laptop)
  setState({ mergeBusy: false })
  // Follows the release without a wait, so the page still has its picture in the old line, where
  // the database already has the phone's. The undo must remove neither "hills" there nor "sea"
  // from its new line.
  laptop.data.undo()
  const ownLine = () => topBlocks(laptop, note)[2]
  await waitUntil(() => ownLine() !== undefined, "the own line")
  // The caption goes into the new line by its id, and so must not touch the picture in the old
  // one.
  write(laptop, note, ownLine()!, "the sea")
  await settle(laptop)
  await settle(phone)
  // Collects the pictures by their kind, so that a line without one doesn't count.
  const pictures = (device: TestClient) =>
    [...stateOf(device).trees.get(note)!.blocks.values()].flatMap(({ kind, props }) =>
      kind === "image" ? String(props?.assetId) : [],
    )
  for (const device of [laptop, phone]) {
    await waitUntil(() => pictures(device).length === 2, "both pictures")
    expect(pictures(device).toSorted()).toEqual(["hills", "sea"])
  }
})

test("a further part that several devices begin offline has the texts of all", async () => {
  const devices = await openDevices(3)
  const [first] = devices
  const note = await createNote(first, "Plan", line("one"))
  await openOn(devices, note)
  // With the same version of the note all devices create the same first lines.
  const times = () => devices.map(device => stateOf(device).objects.get(note)!.lastUpdated)
  // The notes are the same everywhere once the three times are equal, as a set of them then has
  // one member.
  await waitUntil(() => new Set(times()).size === 1)
  for (const device of devices) device.goOffline()
  const key = treeKey(note, "agency")
  const target = { objectId: note, part: "agency" } as const
  for (const [index, device] of devices.entries()) {
    const { data } = device
    await data.loadPart(note, "agency")
    // Each device looks for the empty line in its own copy of the part, which it has created
    // offline.
    const op = { type: "setContent", id: blankOf(device, key) } as const
    data.dispatch({ ...op, content: textToContent(`from ${index}`) }, undefined, target)
    await data.flushSaves()
  }
  // One after the other, so that the texts reach the server in the order 0, 1, 2 and the lines can
  // be expected in it.
  for (const device of devices) {
    await device.goOnline()
    await settle(device)
  }
  for (const device of devices) await shows(device, key, "from 0", "from 1", "from 2")
})

test("whoever writes in a note that is merged elsewhere goes on in the other one", async () => {
  const [laptop, phone] = await openDevices()
  const [draft, plan] = [
    await createNote(phone, "Draft", line("one"), line("two")),
    await createNote(phone, "Plan", line("three")),
  ]
  for (const note of [draft, plan]) await openOn([phone], note)
  // The laptop opens only the note that will disappear. The other one has to be made ready without
  // the user asking for it.
  await openOn([laptop], draft)
  const { data } = laptop
  // Goes to the other note like the router. If the note weren't ready, the page would take no keys
  // meanwhile.
  const waits: boolean[] = []
  data.outlineStore.subscribe(({ objects, redirects, objectId }) => {
    // There is a target only if the open note no longer exists and a redirect leads from it to
    // another. Other changes of the state are passed over.
    const target = objectId && !objects.has(objectId) && redirects.get(objectId)
    if (!target) return
    const note = data.prepareNote(target)
    // A promise would mean that the note isn't ready yet. The entry also tells the loop below that
    // the merge has arrived.
    waits.push(note instanceof Promise)
    if (note instanceof Promise) return
    void note()
    // Gives the caret back like the editor.
    queueMicrotask(() => data.setEditing({ pane: "main", id: caretLine, caret: "end" }))
  })
  // The block keeps its id in the merged note, so the caret can be put back into the same line
  // there.
  const caretLine = topBlocks(laptop, draft)[1]!
  putCaret(laptop, draft, caretLine)
  let text = "two"
  // Each call counts from 0 again. The first gives "two 0 1 2", and every later call with one word
  // adds another " 0". `type` writes the whole text each time.
  const writeFor = async (words: number, restMs: number) => {
    for (let word = 0; word < words; word++) {
      text += ` ${word}`
      type(laptop, text)
      await pause(restMs)
    }
  }
  await writeFor(3, 50)
  await settle(laptop)
  const merge = async () => {
    const { dataStore } = phone.data
    const { snapshot: before } = await dataStore.mergeSnapshot({ ids: [draft, plan] })
    // The draft goes into the plan, so the note that is open on the laptop is the one that
    // vanishes.
    const ids = { sourceId: draft, targetId: plan }
    await dataStore.mergeObjects({ ...ids, before, choices: defaultMergeChoices, branchTitle: "" })
  }
  await merge()
  // The merge arrives in one of the pauses, and the other note is ready at once.
  for (let restMs = 300; !waits.length; restMs += 100) await writeFor(1, restMs)
  // Exactly one move to the other note, which was ready without waiting.
  expect(waits).toEqual([false])
  // These words are typed after the move and have to arrive in the plan, in the line that was
  // begun in the draft.
  await writeFor(10, 50)
  for (const device of [laptop, phone]) {
    // The line has to end with the full text, so a word lost before, during or after the move
    // would be noticed.
    await waitUntil(() => linesOf(device, plan).some(each => each.endsWith(text)), text)
  }
  expect([isToldOfConflict(laptop), isToldOfConflict(phone)]).toEqual([false, false])
})

test("words typed in the last moment go on in their own line when the device has let go of the note", async () => {
  const { laptop, phone, note, blank } = await leaveLineUnseen(async ({ data }, objectId) => {
    // Shows another note first, so that this one is no longer open when the device makes room.
    data.setPane("main", { objectId: data.homeObjectId(), scope: null })
    // With a target of 0 there is no room for the texts of notes, so the call below lets go of
    // this one.
    Object.assign(data.bodyLimits, { target: 0 })
    data.evictBodies()
    const rowCount = async () => (await data.dataStore.readBlocks({ objectId })).rows.length
    // Goes on only when the database has no block of the note left. The words typed next then find
    // no line there to be compared with.
    await waitUntil(async () => (await rowCount()) === 0, "the text to leave")
  })
  write(laptop, note, blank, "it rains all day")
  // Closed without waiting for the save, so the last words must survive by what the page does
  // while closing.
  laptop.closeTab()
  const next = await reopen(laptop)
  await openOn([next], note)
  for (const device of [next, phone]) {
    await shows(device, note, "morning", "call Tom", "it rains all day")
  }
})

interface Herbarium {
  readonly phone: TestClient
  readonly plant: string
  /**
   * The one note of the type, which the laptop deletes for good together with it.
   */
  readonly fern: string
  /**
   * A note of another type, which stays and is given the deleted type in one of the cases.
   */
  readonly walk: string
}

// In each case the phone uses the type while offline, without knowing that the laptop has deleted
// it. The title names the note by which the type is looked up in the end.
test.for<{ what: string; go: (shared: Herbarium) => unknown; title: string }>([
  {
    what: "somebody writes in its last note, which was deleted as well",
    go: ({ phone, fern }) => write(phone, fern, topBlocks(phone, fern)[0]!, "a green leaf"),
    title: "Fern",
  },
  {
    what: "somebody makes a note of it",
    go: ({ phone: { data }, plant }) =>
      data.persistNewObject(data.newObjectRecord("Moss", plant), [line("soft")]),
    title: "Moss",
  },
  {
    what: "somebody gives it to a note",
    go: ({ phone, plant, walk }) => phone.data.updateObjectFields(walk, { objectClassId: plant }),
    title: "Walk",
  },
])("a type that another device has just deleted is there when $what", async ({ go, title }) => {
  // Both orders are tried, since the server may learn of the deletion before or after the note
  // that needs the type.
  for (const firstIs of ["the deletion", "the note"]) {
    const [laptop, phone] = await openDevices()
    const { id: plant } = (await laptop.data.createClass("Plant"))!
    const record = laptop.data.newObjectRecord("Fern", plant)
    await laptop.data.persistNewObject(record, [line("a leaf")])
    const walk = await createNote(laptop, "Walk", line("to the lake"))
    for (const note of [record.id, walk]) await openOn([laptop, phone], note)
    await settle(laptop)
    // The phone has to know the type before it goes offline, or it couldn't use it in `go`.
    await waitUntil(() => phone.data.classDefinition(plant), "the type on the phone")

    for (const device of [laptop, phone]) device.goOffline()
    await laptop.data.trashObject(record.id)
    await laptop.data.deleteForever([record.id])
    // Makes sure that the type is really deleted. If the removal were refused, the checks below
    // would pass without showing anything.
    expect(await laptop.data.removeClass(plant)).toBe(true)
    await go({ phone, plant, fern: record.id, walk })
    // Both sides are saved before either reconnects, so neither can know of the other's change.
    await Promise.all([laptop.data.flushSaves(), phone.data.flushSaves()])
    for (const device of firstIs === "the deletion" ? [laptop, phone] : [phone, laptop]) {
      await device.goOnline()
      // The first device has to be done before the second connects, or the order would be left to
      // chance.
      await settle(device)
    }
    for (const device of [laptop, phone]) {
      const typeOf = () => {
        // Found by its title, as the id of a note made in `go` isn't known here. While the note or
        // its type is missing this gives undefined, and the wait goes on.
        const note = [...stateOf(device).objects.values()].find(each => each.title === title)
        return note && device.data.classDefinition(note.objectClassId)?.name
      }
      // The type has to be back on the laptop too, although it was deleted there.
      await waitUntil(() => typeOf() === "Plant", `the type behind ${firstIs}`)
    }
  }
})
