/** Random actions on whole notes, by the same functions that the application's screens use. */

import type { ObjectPatch } from "#data/objects/updateObject.ts"
import { unconfirmedChanges } from "#data/schema/transactionMarks.ts"
import type { Snapshots } from "#data/store/fitChange.ts"
import { contentPlainText, textToContent } from "#model/content/contentText.ts"
import { addDays } from "#model/dates/dayMath.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { isLive, type ObjectRecord, type StoreSnapshot } from "#model/objects/objectRecord.ts"
import type { TreeOp } from "#model/ops/treeOp.ts"
import { findBlock, partPaneKey } from "#model/store/outlineState.ts"
import { isTask } from "#model/tasks/taskModel.ts"
import { aliasesOf } from "#model/titles/objectNames.ts"
import { pause } from "#shared/lib/pause.ts"
import type { User } from "./user.ts"
import { wordsIn } from "./wordLives.ts"
import { dispatch, moveToNote, placeOf, type UserAction } from "./writingActions.ts"

const objectsOf = ({ data }: User): ObjectRecord[] =>
  [...data.outlineStore.getState().objects.values()].sort((a, b) => (a.id < b.id ? -1 : 1))

/** Skipped, since a template's line is copied to many notes, and wouldn't be missed in one. */
const noNotes: readonly string[] = [classIds.tag, classIds.template]

export const notesOf = (user: User): ObjectRecord[] =>
  objectsOf(user).filter(object => isLive(object) && !noNotes.includes(object.objectClassId))

const trashed = (user: User) => objectsOf(user).filter(object => !isLive(object))

export const short = (id: string) => id.slice(0, 8)

const wordsOfNote = ({ data }: User, objectId: string): string[] =>
  [...data.outlineStore.getState().trees].flatMap(([key, tree]) =>
    key.startsWith(objectId) ? wordsIn(JSON.stringify([...tree.blocks.values()])) : [],
  )

const show = async ({ data }: User, id: string) => {
  data.setEditing(null)
  data.setPane(partPaneKey("main", "agency"), null)
  await data.openNote(id)
}

/** Mostly opens one of the notes in which the others are writing. */
const open: UserAction = async user => {
  const notes = notesOf(user)
  if (!notes.length) return
  const { id } = user.random.pick(user.random.next() < 0.7 ? notes.slice(0, 4) : notes)
  const opening = show(user, id)
  // If the note takes long to load, the user begins to write in it or goes to another one.
  await Promise.race([opening, pause(user.random.below(1000))])
  opening.catch(error => user.faults.push(`${user.name} could not open a note: ${error}`))
}

/** If the shown note was merged into another one, opens that. */
export const followMerge = async (user: User) => {
  const { data } = user
  const { objectId, objects, redirects } = data.outlineStore.getState()
  if (objectId === null || objects.has(objectId)) return
  const target = data.resolveRedirect(objectId, redirects)
  await show(user, objects.has(target) ? target : data.homeObjectId())
}

const isAlias = (user: User, name: string): boolean =>
  notesOf(user).some(({ properties }) => aliasesOf({ properties }).includes(name))

const create: UserAction = async user => {
  const { data, lives, random } = user
  const [name, classId] = random.pick([
    ["Plan", classIds.concept],
    ["Idea", classIds.idea],
    ["Call", classIds.task],
    ...data.customClassIds().map(id => ["Thing", id] as const),
  ])
  let creation: Promise<unknown> = Promise.resolve()
  user.write("creates a note", word => {
    // Another note may already have a plain name, and the server then merges the two.
    const isNamed = isAlias(user, name) || random.next() < 0.7
    const record = data.newObjectRecord(isNamed ? `${name} ${word}` : name, classId)
    const specs = random.next() < 0.5 ? [{ content: textToContent(`first ${word}`) }] : undefined
    lives.tell([word], `in the new note ${short(record.id)}`)
    creation = data.persistNewObject(record, specs).catch(error => {
      lives.letGo([word], `${user.name} is told that the note could not be made: ${error}`)
    })
    return isNamed || specs !== undefined
  })
  await creation
}

const linkNewNote: UserAction = async user => {
  const place = placeOf(user)
  if (!place) return
  const { id, pane, tree } = place
  const { content, kind } = tree.blocks.get(id)!
  if (kind) return
  user.write("links a new note", word => {
    const objectId = user.data.resolveOrCreateId(`Linked ${word}`)
    user.data.pendingCreations.get(objectId)?.catch(error => {
      user.lives.letGo([word], `${user.name} is told that the note could not be made: ${error}`)
    })
    const link = { type: "wikiLink", attrs: { id: objectId } } as const
    user.data.dispatch({ type: "setContent", id, content: [...content, link] }, undefined, pane)
    return true
  })
}

const openToday: UserAction = async user => {
  const { data, random } = user
  // Sometimes the user writes at once, without waiting for what other devices have written on that
  // day.
  const needed = random.next() < 0.5 ? Promise.resolve() : undefined
  const id = await data.ensureTodayOnceCaughtUp(undefined, needed)
  if (id !== undefined) await show(user, id)
}

/** Each device makes its own note of the day. The server merges them while people write. */
const openTomorrow: UserAction = async user => {
  const { data } = user
  await show(user, await data.ensureDailyNote(addDays(todayString(), 1)))
}

/** Writes a new word into the title or a property. Returns whether the application accepted it. */
export const writeFields = async (
  user: User,
  what: string,
  id: string,
  patch: (word: string) => ObjectPatch,
): Promise<boolean> => {
  const word = user.lives.create(user.name)
  const written = await user.act(what, () => user.data.updateObjectFields(id, patch(word)))
  if (!written) user.lives.letGo([word], `${user.name} ${what}, which was refused`)
  return written
}

const rename: UserAction = async user => {
  const notes = notesOf(user)
  if (!notes.length) return
  const note = user.random.pick(notes)
  const { id, title } = note
  const name = title.replace(/ ?[‹(].*$/, "")
  const isRenamed = await writeFields(user, "renames", id, word => ({ title: `${name} ${word}` }))
  // Another tab may still show the line that has become a task, with the old name.
  if (isRenamed && isTask(note)) {
    user.lives.letGo(wordsIn(title), `${user.name} gives the task another name`)
  }
}

const tag: UserAction = async user => {
  const notes = notesOf(user)
  if (!notes.length) return
  const { id } = user.random.pick(notes)
  const { id: tagId } = await user.data.ensureTag(user.random.pick(["work", "home", "home/garden"]))
  const tags = user.data.outlineStore.getState().objects.get(id)?.properties.tags
  const old = Array.isArray(tags) ? tags : []
  await user.data.updateObjectFields(id, { properties: { tags: [...new Set([...old, tagId])] } })
}

const favorite: UserAction = async user => {
  const notes = notesOf(user)
  if (notes.length) await user.data.toggleFavoriteObject(user.random.pick(notes).id)
}

// Trash

const trash: UserAction = async user => {
  const notes = notesOf(user)
  if (notes.length < 5) return
  const { id } = user.random.pick(notes)
  if (id === user.data.homeObjectId()) return
  user.lives.report(`${user.name} puts ${short(id)} in the trash`)
  if (user.random.next() < 0.5) await user.data.trashWithUndo([id])
  else await user.data.trashObject(id)
}

const restore: UserAction = async user => {
  const objects = trashed(user)
  if (!objects.length) return
  const { id } = user.random.pick(objects)
  user.lives.report(`${user.name} takes ${short(id)} out of the trash`)
  user.lives.digNote(short(id))
  if (user.random.next() < 0.5) await user.data.restoreFromTrash([id])
  else await user.data.restoreObject(id)
}

/**
 * Deletes a note for good. The user has seen the whole note, so its words aren't expected any
 * longer.
 */
const deleteNote = async (user: User, { id, title, properties }: ObjectRecord) => {
  const { data, lives } = user
  await show(user, id)
  if (!(await data.dataStore.settleBody({ objectId: id })).settled) return
  const letGo = async () => {
    const { rows } = await data.dataStore.readBlocks({ objectId: id })
    // The title may have changed at the same moment.
    const deletion = await data.syncDatabase.getAll(
      "SELECT data FROM ps_crud WHERE data ->> 'id' = ? AND data ->> 'op' = 'DELETE'",
      [id],
    )
    const words = wordsIn(JSON.stringify([title, properties, rows, deletion]))
    lives.letGo([...words, ...wordsOfNote(user, id)], `${user.name} lets go of the note`)
  }
  lives.report(`${user.name} deletes ${short(id)} for good`)
  await letGo()
  if (user.random.next() < 0.5) await data.deleteForever([id])
  else await data.deleteTrashedObject(id)
  await letGo()
}

const deleteForever: UserAction = async user => {
  const objects = trashed(user)
  if (objects.length) await deleteNote(user, user.random.pick(objects))
}

/** Waits for a while until the server has sent back the changes of this row. */
const settle = async ({ data }: User, id: string): Promise<void> => {
  const onItsWay = `SELECT 1 FROM ${unconfirmedChanges} WHERE data ->> 'id' = ?`
  const end = Date.now() + 4000
  while (data.isBrowserOnline() && Date.now() < end) {
    if (!(await data.syncDatabase.getOptional(onItsWay, [id]))) return
    await pause(50)
  }
}

export const writeDraft = async (
  user: User,
  textsWith = (word: string): string[] => [word, "rest"],
): Promise<string> => {
  const { data, lives } = user
  const draft = data.newObjectRecord(`Draft ${crypto.randomUUID()}`, classIds.concept)
  let creation: Promise<unknown> = Promise.resolve()
  user.write("drafts a note", word => {
    lives.tell([word], `in the draft ${short(draft.id)}`)
    const lines = textsWith(word).map(text => ({ content: textToContent(text) }))
    creation = data.persistNewObject(draft, lines).catch(error => {
      lives.letGo([word], `${user.name} is told that the note could not be made: ${error}`)
      throw error
    })
    return true
  })
  await creation
  await settle(user, draft.id)
  return draft.id
}

/**
 * Moves the line with the word into a new note that no other device has opened, and leaves that.
 */
export const clearDraft = async (user: User, id: string): Promise<void> => {
  const { data, lives } = user
  const kept = data.newObjectRecord(`Kept ${crypto.randomUUID()}`, classIds.concept)
  await data.persistNewObject(kept, [{ content: textToContent("kept") }])
  for (const note of [id, kept.id]) await data.loadBody(note)
  const tree = data.outlineStore.getState().trees.get(id)
  const lines = [...(tree?.blocks.values() ?? [])]
  const line = lines.find(({ content }) => wordsIn(JSON.stringify(content)).length > 0)
  if (tree && line) moveToNote(user, { id: line.id, tree, from: { objectId: id } }, kept.id)
  await data.flushSaves()
  lives.report(`${user.name} puts ${short(id)} in the trash`)
  await data.trashObject(id)
  const note = data.outlineStore.getState().objects.get(id)
  if (note && !isLive(note)) await deleteNote(user, note)
  await show(user, data.homeObjectId())
  // Only drops notes if the device has too many.
  data.evictBodies()
}

/**
 * Writes a list with one word in a line that will be deleted, and another in a line that will be
 * joined to the one before.
 */
export const writeList = (user: User): Promise<string> =>
  writeDraft(user, word => [`gone ${word}`, "kept", `joined ${word}`])

export const shortenList = async (user: User, id: string): Promise<void> => {
  const { data } = user
  await data.loadBody(id)
  const tree = data.outlineStore.getState().trees.get(id)
  const lineWith = (text: string) =>
    [...(tree?.blocks.values() ?? [])].find(({ content }) =>
      contentPlainText(content).startsWith(text),
    )
  const [gone, joined] = [lineWith("gone"), lineWith("joined")]
  // Another user has changed the list.
  if (!gone || !joined) return
  const change = (op: TreeOp) => () => dispatch(user, op, { objectId: id })
  user.act("deletes a line", change({ type: "delete", ids: [gone.id] }))
  const join = change({ type: "mergeIntoPrevious", id: joined.id })
  user.act("joins a line with the one before", join, "keepsText")
  await data.flushSaves()
  await settle(user, joined.id)
}

// Two notes at once

/**
 * Ignores refusals, as these actions fail without a connection or when others write at the same
 * time.
 */
export const unlessRefused = async ({ data }: User, work: () => Promise<unknown>) => {
  try {
    await work()
  } catch (error) {
    if (!(error instanceof data.AppError)) throw error
  }
}

const merge: UserAction = async user => {
  const { data, random, lives } = user
  const notes = notesOf(user).filter(({ id }) => id !== data.homeObjectId())
  if (notes.length < 6) return
  const source = random.pick(notes)
  const targets = notes.filter(other => data.canMerge(source, other))
  if (!targets.length) return
  const target = random.pick(targets)
  await unlessRefused(user, async () => {
    const before = await data.loadMergeSnapshot(source.id, target.id)
    const plan = data.planMerge(before, source.id, target.id)
    if (!plan) return
    await pause(random.below(200))
    const names = `${short(source.id)} into ${short(target.id)}`
    lives.report(`${user.name} merges ${names}`)
    const kept = plan.conflicts.map(({ key }) => [key, random.pick(["source", "target"] as const)])
    const omitAliases = plan.aliasConflicts.map(({ name }) => name)
    // Only one value of each property remains, which the user has chosen.
    lives.letGo(wordsIn(JSON.stringify([plan.conflicts, omitAliases])), `${user.name} merges`)
    const choices = {
      properties: Object.fromEntries(kept),
      omitAliases,
      convertEmbeds: true,
    }
    await data.mergeWithUndo(before, source.id, target.id, choices)
    lives.report(`${user.name} has merged ${names}`)
  })
}

/** Turns a line and its children into a note. */
const convert: UserAction = async user => {
  const place = placeOf(user, 0)
  if (place?.part !== "notes") return
  const { data, random, lives } = user
  const { objectId, id: blockId } = place
  const guard = { notice: "converting", busy: "merge.busy", writing: "merge.saveFirst" } as const
  const ids = [objectId, crypto.randomUUID()] as const
  await unlessRefused(user, async () => {
    await data.loadBody(objectId)
    await data.ensureSavedBeforeMerge()
    const { snapshot: before } = await data.dataStore.convertSnapshot({ ids: [objectId] })
    await pause(random.below(200))
    const word = lives.create(user.name)
    // The word is in the new title, and isn't written if the page is closed too early or the disk
    // is full.
    lives.letGo([word], `${user.name} asks for the new note ${short(ids[1])}`)
    // Another user may have moved the line to another part of the note.
    const text = JSON.stringify(findBlock(before.trees, blockId)?.block.content ?? [])
    const note = {
      id: ids[1],
      title: `From a line ${word}`,
      classId: classIds.idea,
      template: [],
      label: wordsIn(text).join(" "),
    }
    const after = data.convertBlockToObject(before, objectId, blockId, note, Date.now())
    const write = async (step: Snapshots, undone = false) => {
      const way = undone ? "no longer becomes" : "becomes"
      lives.report(`${user.name}: ${short(blockId)} of ${short(objectId)} ${way} ${short(ids[1])}`)
      // Only the title is lost. If somebody has written in the note, it goes to the trash.
      if (undone) lives.letGo([word], `${user.name} undoes that`)
      const { stored, snapshot, change } = await data.dataStore.convertApply(step)
      data.dropHistoryOfUnseen(stored)
      const objects = data.outlineStore.getState().objects.edit()
      for (const id of ids) objects.delete(id)
      for (const [id, object] of snapshot.objects) objects.set(id, object)
      data.loadSnapshotIntoStore({ ...snapshot, objects: objects.finish() }, ids)
      return change
    }
    const change = await data.runGuardedMerge(guard, () => write({ before, after }))
    const made = data.outlineStore.getState().objects.get(ids[1])
    if (made?.title.includes(word)) lives.expect([word], `${user.name} has the new note`)
    const kind = data.notesChange<{ snapshot: StoreSnapshot; isMade: boolean }>((from, to) =>
      write({ before: from.snapshot, after: to.snapshot }, !to.isMade),
    )
    data.addDataStep(objectId, {
      kind,
      undo: { snapshot: change.before, isMade: false },
      redo: { snapshot: change.after, isMade: true },
    })
  })
}

// Earlier versions

/** Runs a request that can bring back words. Another device may crash in between, and the words come later. */
const digWhile = async ({ lives }: User, request: () => Promise<unknown>): Promise<void> => {
  lives.dig()
  await request().finally(() => lives.dig())
}

/** The removed words remain in the server's history, where `lostWords` finds them. */
const goBack: UserAction = async user => {
  const { data, random, lives } = user
  const { objectId } = data.outlineStore.getState()
  if (objectId === null) return
  await unlessRefused(user, async () => {
    const points = await data.loadHistoryPoints(objectId)
    // A home note without any text has no earlier versions.
    if (!points.length) return
    const { at } = random.pick(points)
    lives.report(`${user.name} goes back to ${at} in ${short(objectId)}`)
    await digWhile(user, () => data.restoreHistoryPoint(objectId, at))
  })
}

const takeOtherVersion: UserAction = async user => {
  const { data, random, lives } = user
  const { objectId } = data.outlineStore.getState()
  if (objectId === null) return
  await unlessRefused(user, async () => {
    const conflicts = await data.loadConflicts(objectId)
    if (!conflicts.length) return
    lives.report(`${user.name} takes another version of a text in ${short(objectId)}`)
    const version = random.pick(conflicts)
    await digWhile(user, () => data.keepConflictVersion(objectId, version))
  })
}

export const noteActions: readonly (readonly [UserAction, number])[] = [
  [open, 12],
  [create, 3],
  [linkNewNote, 2],
  [openToday, 1],
  [openTomorrow, 2],
  [rename, 3],
  [tag, 2],
  [favorite, 1],
  [trash, 3],
  [restore, 3],
  [deleteForever, 1],
  [merge, 5],
  [convert, 2],
  [goBack, 1],
  [takeOtherVersion, 1],
]
