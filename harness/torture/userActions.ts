/** What people do at a page, through the same calls as the screens make. */
import type { BlockSpec, BlockTree } from "#model/blocks/block.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { textToContent } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import type { TreeOp } from "#model/ops/treeOp.ts"
import { defaultMergeChoices } from "#model/snapshots/mergePlan.ts"
import type { User } from "./user.ts"
import { wordsIn } from "./wordLives.ts"

export const pause = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms))

const stateOf = ({ data }: User) => data.outlineStore.getState()

// Where somebody is

interface Place {
  readonly objectId: string
  readonly tree: BlockTree
  /** The block that they turn to. */
  readonly id: string
}

/**
 * Undefined without an open note, and also while the open note's blocks are still loading.
 */
const shownTree = (user: User): BlockTree | undefined => {
  const { objectId, trees } = stateOf(user)
  return objectId === null ? undefined : trees.get(objectId)
}

/** The block with the caret, or any other one of the note that is shown. */
const placeOf = (user: User, stays = 0.5): Place | null => {
  const { objectId, editing } = stateOf(user)
  const tree = shownTree(user)
  if (objectId === null || !tree?.blocks.size) return null
  // `stays` is the chance that the caret's block is kept: with 0.2, a draw of 0.1 keeps it and 0.3
  // picks from all blocks, perhaps the same one again. With 0 the caret never decides.
  const isHere = editing && tree.blocks.has(editing.id) && user.random.next() < stays
  // Sorted, so that a given draw leads to the same block in whatever order the blocks were loaded.
  const id = isHere ? editing.id : user.random.pick([...tree.blocks.keys()].sort())
  return { objectId, tree, id }
}

const caretAt = ({ data }: User, id: string) => data.setEditing({ pane: "main", id, caret: "end" })

/**
 * Returns whether the operation changed anything, which is the answer that `user.write` needs to
 * keep or forget its word. Without a target no note is named, so callers that mean a note other
 * than the open one must pass it.
 */
const dispatch = (user: User, op: TreeOp, target?: { readonly objectId: string }) =>
  user.data.dispatchAndFocus(op, undefined, target).changed

/**
 * Sorted by id, so that devices with the same notes have them in the same order. `open` builds on
 * this when it takes the first four.
 */
const liveObjects = (user: User): ObjectRecord[] =>
  [...stateOf(user).objects.values()].filter(isLive).sort((a, b) => (a.id < b.id ? -1 : 1))

const notesOf = (user: User): ObjectRecord[] =>
  liveObjects(user).filter(({ objectClassId }) => objectClassId !== classIds.tag)

/** The title without what makes it unique. */
const nameOf = ({ title }: ObjectRecord) => title.replace(/ ?[‹(].*$/, "")

// Writing

const withWord = (content: InlineContent, word: string): InlineContent => [
  ...content,
  ...textToContent(` ${word}`),
]

/**
 * Looks up the caret and the text anew on each call, because a split may have moved the caret and
 * others may have changed the line since the last word. Without a caret in the shown note no word
 * is created.
 */
const typeWord = (user: User) => {
  const { editing } = stateOf(user)
  const block = editing && shownTree(user)?.blocks.get(editing.id)
  if (!block) return
  const { id, content } = block
  user.write("types", word =>
    dispatch(user, { type: "setContent", id, content: withWord(content, word) }),
  )
}

const type = async (user: User) => {
  const place = placeOf(user)
  if (!place) return
  caretAt(user, place.id)
  // One to four words with up to 149 ms after each, in which changes from other devices can come
  // in between.
  for (let words = 1 + user.random.below(4); words > 0; words--) {
    typeWord(user)
    await pause(user.random.below(150))
  }
}

const breakLine = async (user: User) => {
  const place = placeOf(user)
  if (!place) return
  const { content } = place.tree.blocks.get(place.id)!
  caretAt(user, place.id)
  // The whole text stays in front of the break, so no word may vanish. The next word goes wherever
  // the caret is afterwards, not necessarily to `place.id`.
  user.act(
    "breaks the line",
    () => dispatch(user, { type: "split", id: place.id, before: content, after: [] }),
    "keepsText",
  )
  typeWord(user)
}

/** Selects the whole text and writes something else. */
const overwrite = async (user: User) => {
  const place = placeOf(user, 0.2)
  if (!place) return
  caretAt(user, place.id)
  // Without a third argument `act` allows any text to go, so the words of this line are let go
  // instead of being reported as a fault.
  user.act("deletes the text", () =>
    dispatch(user, { type: "setContent", id: place.id, content: [] }),
  )
  typeWord(user)
}

const paste = async (user: User) => {
  const place = placeOf(user)
  if (!place) return
  const { content } = place.tree.blocks.get(place.id)!
  // Only the second of the three lines has the word, and it also has a line below it, so the paste
  // covers nesting. If the operation changes nothing, `write` forgets the word.
  user.write("pastes", word => {
    const blocks: BlockSpec[] = [1, 2, 3].map(line => ({
      content: textToContent(line === 2 ? word : `line ${line}`),
      children: line === 2 ? [{ content: textToContent("below") }] : [],
    }))
    return dispatch(user, { type: "paste", id: place.id, before: content, after: [], blocks })
  })
}

const remove = async (user: User) => {
  const place = placeOf(user, 0)
  if (!place || place.tree.blocks.size < 4) return
  user.act("deletes blocks", () => dispatch(user, { type: "delete", ids: [place.id] }))
}

const joinWithPrevious = async (user: User) => {
  const place = placeOf(user)
  if (!place) return
  user.act(
    "joins the line with the one before",
    () => dispatch(user, { type: "mergeIntoPrevious", id: place.id }),
    "keepsText",
  )
}

// Moving

const move = async (user: User) => {
  const place = placeOf(user)
  if (!place) return
  const ids = [place.id]
  // Drawn from all blocks, so the target can be the moved block itself or one beneath it. The
  // operation is sent all the same.
  const targetId = user.random.pick([...place.tree.blocks.keys()].sort())
  const op = user.random.pick<TreeOp>([
    { type: "indent", ids },
    { type: "outdent", ids },
    { type: "moveUp", ids },
    { type: "moveDown", ids },
    { type: "moveBlocks", ids, targetId, place: "before" },
    { type: "moveBlocks", ids, targetId, place: "after" },
    { type: "moveBlocks", ids, targetId, place: "child" },
  ])
  user.act(`moves (${op.type})`, () => dispatch(user, op), "keepsText")
}

const moveToPart = async (user: User) => {
  const place = placeOf(user)
  if (!place || place.tree.blocks.size < 2) return
  await user.data.loadPart(place.objectId, "agency")
  // The user may have opened another note during the load. The move names only the pane, so
  // without this check it would act on whichever note is shown there now.
  if (stateOf(user).objectId !== place.objectId) return
  user.act(
    "moves to another part",
    () => user.data.moveBlocksToPart("main", [place.id], "agency"),
    "keepsText",
  )
}

/**
 * Copies a block with everything under it, in order but without ids.
 */
const specOf = (tree: BlockTree, id: string): BlockSpec => {
  const { content, kind, props, collapsed } = tree.blocks.get(id)!
  return {
    content,
    collapsed,
    ...(kind && { kind }),
    ...(props && { props }),
    children: childrenOf(tree, id).map(child => specOf(tree, child)),
  }
}

const cutAndPaste = async (user: User) => {
  const place = placeOf(user, 0)
  // Keys with "#" don't stand for a whole note, so only plain note ids remain as targets.
  const others = [...stateOf(user).trees.keys()].filter(
    key => !key.includes("#") && key !== place?.objectId,
  )
  if (!place || place.tree.blocks.size < 2 || !others.length) return
  const objectId = user.random.pick(others.sort())
  const target = stateOf(user).trees.get(objectId)!
  const [afterId] = target.blocks.keys()
  if (!afterId || !isLiveObject(user, objectId)) return
  // Taken before the cut, while the tree still has the block and its children.
  const spec = specOf(place.tree, place.id)
  // Both operations are one step, because between them the words are nowhere. As two steps with
  // "keepsText", the cut alone would count as a fault. The paste depends on the cut, since
  // otherwise the blocks would be there twice.
  user.act(
    `cuts blocks and pastes them in ${objectId.slice(0, 8)}`,
    () => {
      const cut = dispatch(user, { type: "delete", ids: [place.id] })
      if (cut) dispatch(user, { type: "insertAfter", afterId, blocks: [spec] }, { objectId })
    },
    "keepsText",
  )
}

const isLiveObject = (user: User, id: string): boolean => {
  const object = stateOf(user).objects.get(id)
  return object !== undefined && isLive(object)
}

const fold = async (user: User) => {
  const place = placeOf(user, 0)
  if (!place) return
  const parents = [...place.tree.blocks.keys()].filter(id => childrenOf(place.tree, id).length)
  if (!parents.length) return
  const id = user.random.pick(parents.sort())
  user.act("folds", () => dispatch(user, { type: "toggleCollapse", id }), "keepsText")
}

// History

const undo = async (user: User) => {
  for (let steps = 1 + user.random.below(3); steps > 0; steps--) {
    user.act("undoes", () => user.data.undo())
    await pause(user.random.below(50))
  }
}

const redo = async (user: User) => {
  user.act("does again", () => user.data.redo())
}

const undoOffered = async (user: User) => {
  const { offer } = user
  // Cleared before the run, so that each offer is used once and a new message that appears during
  // the run isn't wiped out.
  user.offer = null
  user.act("undoes by the message", () => offer?.action?.run())
}

// Notes

/** Most of the time where the others are, too. */
const open = async (user: User) => {
  const notes = notesOf(user)
  if (!notes.length) return
  // With ten notes, the first four are chosen in 0.7 + 0.3 × 0.4 = 82% of the cases, so devices
  // often meet in the same note.
  const { id } = user.random.pick(user.random.next() < 0.7 ? notes.slice(0, 4) : notes)
  user.data.setEditing(null)
  const opening = user.data.openNote(id)
  // Whoever has to wait for a note writes in it before it is there, or goes on to another one.
  await Promise.race([opening, pause(user.random.below(1000))])
  // Nobody waits for `opening` any more after the race, so a later failure has to be recorded
  // here.
  opening.catch(error => user.faults.push(`${user.name} could not open a note: ${error}`))
}

const leave = async (user: User) => user.data.setEditing(null)

const create = async (user: User) => {
  const { data, lives, random } = user
  const [name, classId] = random.pick([
    ["Plan", classIds.concept],
    ["Idea", classIds.idea],
    ["Call", classIds.task],
  ] as const)
  // `write` needs its answer at once, so the step only starts the saving and leaves the promise
  // here to be awaited afterwards.
  let creation: Promise<unknown> = Promise.resolve()
  user.write("creates a note", word => {
    const record = data.newObjectRecord(random.next() < 0.7 ? `${name} ${word}` : name, classId)
    const specs = random.next() < 0.5 ? [{ content: textToContent(`first ${word}`) }] : undefined
    lives.tell([word], `in the new note ${record.id.slice(0, 8)}`)
    creation = data.persistNewObject(record, specs)
    // The word can be in the title, in the first line, in both or in neither. In the last case,
    // 0.3 × 0.5 = 15%, the note is still made, but the word is forgotten because it was never
    // written.
    return record.title !== name || specs !== undefined
  })
  await creation
}

const linkNewNote = async (user: User) => {
  const place = placeOf(user)
  if (!place) return
  const { id, content } = place.tree.blocks.get(place.id)!
  user.write("links a new note", word => {
    const objectId = user.data.resolveOrCreateId(`Linked ${word}`)
    const link = { type: "wikiLink", attrs: { id: objectId } } as const
    dispatch(user, { type: "setContent", id, content: [...content, link] })
    // True whatever becomes of the link, because the word is in the title of the new note.
    return true
  })
}

const openToday = async (user: User) => {
  const id = await user.data.ensureTodayOnceCaughtUp()
  if (id !== undefined) await user.data.openNote(id)
}

/**
 * Creates the word itself instead of using `user.write`, since whether the title is accepted is
 * known only after waiting. `nameOf` first strips the old word: "Plan ‹a.1›" becomes "Plan" and
 * then "Plan ‹b.2›", so titles don't grow with each renaming.
 */
const changeTitle = async (user: User, title: (old: string, word: string) => string) => {
  const notes = notesOf(user)
  if (!notes.length) return
  const object = user.random.pick(notes)
  const word = user.lives.create(user.name)
  const written = await user.act("renames", () =>
    user.data.updateObjectFields(object.id, { title: title(nameOf(object), word) }),
  )
  if (!written) user.lives.letGo([word], "the title was refused")
}

const rename = (user: User) => changeTitle(user, (old, word) => `${old} ${word}`)

const tag = async (user: User) => {
  const notes = notesOf(user)
  if (!notes.length) return
  const { id } = user.random.pick(notes)
  const title = user.random.pick(["work", "home", "home/garden"])
  const { id: tagId } = await user.data.ensureTag(title)
  // Read after `ensureTag`, so that tags which arrived during the wait are kept. The set prevents
  // a tag from being added twice.
  const tags = stateOf(user).objects.get(id)?.properties.tags
  const old = Array.isArray(tags) ? tags : []
  await user.data.updateObjectFields(id, { properties: { tags: [...new Set([...old, tagId])] } })
}

const favorite = async (user: User) => {
  const notes = notesOf(user)
  if (notes.length) await user.data.toggleFavoriteObject(user.random.pick(notes).id)
}

// Trash

const trash = async (user: User) => {
  const notes = notesOf(user)
  if (notes.length < 5) return
  const { id } = user.random.pick(notes)
  // The home note stays out of the trash, as do all notes while there are fewer than five.
  if (id === user.data.homeObjectId()) return
  user.lives.report(`${user.name} puts ${id.slice(0, 8)} in the trash`)
  if (user.random.next() < 0.5) await user.data.trashWithUndo([id])
  else await user.data.trashObject(id)
}

/**
 * A note's parts have tree keys that begin with the note's id, so the prefix finds their words
 * too.
 */
const shownIn = (user: User, objectId: string): string[] =>
  [...stateOf(user).trees].flatMap(([key, tree]) =>
    key.startsWith(objectId)
      ? [...tree.blocks.values()].flatMap(({ content }) => wordsIn(JSON.stringify(content)))
      : [],
  )

const trashed = (user: User) =>
  [...stateOf(user).objects.values()]
    .filter(object => !isLive(object))
    .sort((a, b) => (a.id < b.id ? -1 : 1))

const restore = async (user: User) => {
  const objects = trashed(user)
  if (!objects.length) return
  const { id } = user.random.pick(objects)
  user.lives.report(`${user.name} takes ${id.slice(0, 8)} out of the trash`)
  if (user.random.next() < 0.5) await user.data.restoreFromTrash([id])
  else await user.data.restoreObject(id)
}

/** Whoever deletes a note for good has looked at it, and lets go of all that the device has of it. */
const deleteForever = async (user: User) => {
  const objects = trashed(user)
  if (!objects.length) return
  const { id, title, properties } = user.random.pick(objects)
  await user.data.openNote(id)
  // Words can be let go only once the whole body is here. If it doesn't settle, nothing is
  // deleted.
  if (!(await user.data.dataStore.settleBody({ objectId: id })).settled) return
  const letGo = async () => {
    const { rows } = await user.data.dataStore.readBlocks({ objectId: id })
    const texts = JSON.stringify([title, properties, rows])
    const event = `${user.name} deletes its note ${id.slice(0, 8)} for good`
    user.lives.letGo([...wordsIn(texts), ...shownIn(user, id)], event)
  }
  user.lives.report(`${user.name} deletes ${id.slice(0, 8)} for good`)
  await letGo()
  if (user.random.next() < 0.5) await user.data.deleteForever([id])
  else await user.data.deleteTrashedObject(id)
  // Repeated, because text from other devices can arrive while the deletion runs. Only the rows
  // and the shown text are read anew; `title` and `properties` are still those from the start.
  await letGo()
  // Its last title can have come in the same moment.
  const queued = await user.data.syncDatabase.getAll<{ data: string }>("SELECT data FROM ps_crud")
  const deletion = queued.find(({ data }) => data.includes(id) && data.includes('"DELETE"'))
  user.lives.letGo(wordsIn(deletion?.data ?? ""), "and this title")
}

// Two notes at once

/** These are refused when others write at the same time, or without a connection. */
const unlessRefused = async ({ data }: User, work: () => Promise<unknown>) => {
  try {
    await work()
  } catch (error) {
    // Only the application's own refusals are expected here; any other error must still fail the
    // round. The class comes from this user's modules, as `instanceof` needs the very class that
    // was thrown.
    if (!(error instanceof data.AppError)) throw error
  }
}

const merge = async (user: User) => {
  const { data, random } = user
  const notes = notesOf(user).filter(({ id }) => id !== data.homeObjectId())
  if (notes.length < 6) return
  const [source, target] = [random.pick(notes), random.pick(notes)]
  await unlessRefused(user, async () => {
    const before = await data.loadMergeSnapshot(source.id, target.id)
    // Gives others time to change the notes after the snapshot was read, so that the merge also
    // meets outdated snapshots.
    await pause(random.below(200))
    const names = `${source.id.slice(0, 8)} into ${target.id.slice(0, 8)}`
    user.lives.report(`${user.name} merges ${names}`)
    await data.mergeWithUndo(before, source.id, target.id, defaultMergeChoices)
    user.lives.report(`${user.name} has merged ${names}`)
  })
}

/** A line with what is under it becomes a note of its own. */
const convert = async (user: User) => {
  const place = placeOf(user, 0)
  if (!place) return
  const { data, random, lives } = user
  const { objectId, id: blockId } = place
  const guard = { notice: "converting", busy: "merge.busy", writing: "merge.saveFirst" } as const
  // The note that has the line, then the note that the line becomes. `swap` and `mergedObjects`
  // treat the two as a pair.
  const ids = [objectId, crypto.randomUUID()]
  let word = ""
  await unlessRefused(user, async () => {
    await data.loadBody(objectId)
    // The snapshot is read from the data store, so what was typed has to be saved first or it
    // would be missing from `before`.
    await data.ensureSavedBeforeMerge()
    const { snapshot: before } = await data.dataStore.convertSnapshot({ ids: [objectId] })
    await pause(random.below(200))
    word = lives.create(user.name)
    const note = { id: ids[1]!, title: `From a line ${word}`, classId: classIds.idea, template: [] }
    const label = JSON.stringify(before.trees.get(objectId)?.blocks.get(blockId)?.content ?? [])
    // Only computes the state after the change. Nothing is stored until `swap` applies it.
    const after = data.convertBlockToObject(
      before,
      objectId,
      blockId,
      { ...note, label: wordsIn(label).join(" ") },
      Date.now(),
    )
    // Serves both directions: from `before` to `after` for doing it, the reverse for undoing. It
    // writes to the data store first and then shows the result, so a refused write leaves the
    // screen as it was.
    const swap = async (from: typeof before, to: typeof before) => {
      const way = to === after ? "becomes" : "no longer becomes"
      lives.report(`${user.name}: ${blockId.slice(0, 8)} ${way} the note ${ids[1]!.slice(0, 8)}`)
      await data.dataStore.convertApply({ before: from, after: to })
      data.loadSnapshotIntoStore({ ...to, objects: mergedObjects(user, ids, to.objects) }, ids)
    }
    await data.runGuardedMerge(guard, () => swap(before, after))
    // Reached only if the guarded call doesn't throw, so a refused conversion leaves no entry to
    // undo.
    data.pushTransactionEntry({
      objectId,
      options: () => guard,
      swap: async undone => {
        // Let go before the swap, because undoing removes the new note with the word in its title.
        if (undone) lives.letGo([word], `${user.name} undoes that`)
        await (undone ? swap(after, before) : swap(before, after))
      },
      onError: () => {},
    })
  })
  // Looks at the result instead of the error, which `unlessRefused` may have swallowed. The null
  // is needed because `JSON.stringify(undefined)` gives no string to search.
  if (!JSON.stringify(stateOf(user).objects.get(ids[1]!) ?? null).includes(word)) {
    lives.letGo([word], "nothing came of that note")
  }
}

const mergedObjects = (
  user: User,
  ids: readonly string[],
  converted: ReadonlyMap<string, ObjectRecord>,
) => {
  const objects = stateOf(user).objects.edit()
  // Deleted first, so that a note which the target state lacks disappears. On undo `before`
  // doesn't have the new note, and nothing puts it back; all other notes stay as they are in the
  // store.
  for (const id of ids) objects.delete(id)
  for (const [id, object] of converted) objects.set(id, object)
  return objects.finish()
}

/**
 * The numbers in the table below add up to 120, of which `type` with its 30 has a quarter.
 */
export type UserAction = (user: User) => Promise<unknown>

/** With how often each is done. */
export const userActions: readonly (readonly [UserAction, number])[] = [
  [type, 30],
  [breakLine, 10],
  [paste, 3],
  [overwrite, 2],
  [remove, 2],
  [joinWithPrevious, 3],
  [move, 12],
  [moveToPart, 1],
  [cutAndPaste, 3],
  [fold, 4],
  [undo, 5],
  [redo, 3],
  [undoOffered, 2],
  [open, 12],
  [leave, 5],
  [create, 3],
  [linkNewNote, 2],
  [openToday, 1],
  [rename, 3],
  [tag, 2],
  [favorite, 1],
  [trash, 3],
  [restore, 3],
  [deleteForever, 1],
  [merge, 2],
  [convert, 2],
]
