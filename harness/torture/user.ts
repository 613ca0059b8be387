import { type Block, parseTreeKey } from "#model/blocks/block.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import type { Toast } from "#shared/lib/toasts.ts"
import type { ClientModules } from "../moduleScope.ts"
import type { Random } from "../random.ts"
import type { TestClient } from "../testClient.ts"
import { type WordLives, wordsIn } from "./wordLives.ts"

/**
 * Which words may disappear from the screen by a step: all that the user sees, none, or only those
 * that the user has written or moved. The last is for undo, which must not remove the words of
 * others.
 */
type Taking = "anyText" | "keepsText" | "ownText"

/** A person at one page, who can only change what is on the screen. */
export interface User {
  /** The name of the device and the number of the page, such as b2. */
  readonly name: string
  readonly client: TestClient
  readonly data: ClientModules
  readonly random: Random
  readonly lives: WordLives
  /** Faults besides lost words. */
  readonly faults: string[]
  /** The last message with a button to undo something. */
  offer: Toast | null
  /** Whether the page was closed, perhaps in the middle of a text. */
  isGone: boolean
  /** Runs a step whose effect shows at once. The user has seen the words that it removes. */
  act<T>(what: string, step: () => T, taking?: Taking): T
  /**
   * Writes a new word. Both `step` and this function return whether the application accepted the
   * word.
   */
  write(what: string, step: (word: string) => boolean): boolean
  /** Ends the page. The user knows that unsaved words are lost. */
  crash(): void
  /** As `crash`, but the words must be found nevertheless. */
  tellUnsaved(what: string): void
}

const wordsOfBlock = new WeakMap<Block, readonly string[]>()
const wordsOfObject = new WeakMap<ObjectRecord, readonly string[]>()

const remembered = <T extends object>(
  known: WeakMap<T, readonly string[]>,
  item: T,
  texts: readonly unknown[],
): readonly string[] => {
  let words = known.get(item)
  if (!words) known.set(item, (words = wordsIn(JSON.stringify(texts))))
  return words
}

const blockWords = (block: Block) => remembered(wordsOfBlock, block, [block.content, block.props])
const objectWords = (object: ObjectRecord) =>
  remembered(wordsOfObject, object, [object.title, object.properties])

type Items<T> = ReadonlyMap<string, T> | undefined

/** Calls `count` for each word that is in only one of the two versions. */
const compare = <T extends object>(
  before: Items<T>,
  after: Items<T>,
  wordsOf: (item: T) => readonly string[],
  count: (word: string, by: number, id: string) => void,
) => {
  if (before === after) return
  for (const [id, item] of before ?? []) {
    if (after?.get(id) !== item) for (const word of wordsOf(item)) count(word, -1, id)
  }
  for (const [id, item] of after ?? []) {
    if (before?.get(id) !== item) for (const word of wordsOf(item)) count(word, 1, id)
  }
}

type Counts = ReadonlyMap<string, number>

interface WordChange {
  readonly before: Counts
  /** The outlines from which the word has disappeared; an empty key stands for a title. */
  readonly left: Set<string>
  place: string
}

const isAnywhere = (counts: Counts): boolean => [...counts.values()].some(count => count > 0)

const copiesIn = (counts: Counts): number =>
  [...counts.values()].reduce((sum, count) => sum + count, 0)

/**
 * Whether the word was removed. After a merge on another device the old note may still be loaded
 * with the same blocks; then it is enough that the word has disappeared from one of the two.
 */
const isTaken = (before: Counts, after: Counts): boolean =>
  isAnywhere(before) && [...after].every(([id, count]) => !count || count < (before.get(id) ?? 0))

export const sitDown = (
  name: string,
  client: TestClient,
  random: Random,
  lives: WordLives,
  faults: string[],
): User => {
  const { data } = client
  const { outlineStore } = data
  /** How often each loaded word appears, by the id of its place. */
  const shown = new Map<string, Map<string, number>>()
  /** Changes since the step began, or since the last change from outside. */
  let changed = new Map<string, WordChange>()
  /** Words that were written here and aren't saved yet. */
  const unsaved = new Set<string>()
  /** Words that were written, moved or deleted here. */
  const handled = new Set<string>()
  let isActing = false

  const watch = (state: OutlineState, previous: OutlineState) => {
    const countIn = (key: string, place: string) => (word: string, by: number, id: string) => {
      const counts = shown.get(word) ?? new Map<string, number>()
      shown.set(word, counts)
      const change = changed.get(word) ?? { before: new Map(counts), left: new Set(), place }
      changed.set(word, change)
      if (by < 0) change.left.add(key)
      if (by > 0) change.place = `${place} ${id.slice(0, 8)}`
      counts.set(id, (counts.get(id) ?? 0) + by)
    }
    compare(previous.objects, state.objects, objectWords, countIn("", "the title of"))
    if (previous.trees !== state.trees) {
      for (const key of new Set([...previous.trees.keys(), ...state.trees.keys()])) {
        const [before, after] = [previous.trees.get(key), state.trees.get(key)]
        compare(before?.blocks, after?.blocks, blockWords, countIn(key, `${key.slice(0, 8)} block`))
      }
    }
    if (isActing) return
    for (const [word, { before, place }] of takeChanges()) {
      const isShown = isAnywhere(shown.get(word)!)
      const moves = isShown === isAnywhere(before) ? "moved on" : isShown ? "came to" : "left"
      lives.tell([word], `${moves} the screen of ${name}: ${place}`)
    }
    if (state.saveState === "saved" && unsaved.size && !data.hasUnsavedWork()) {
      lives.tell(unsaved, `${name} calls it saved`)
      unsaved.clear()
    }
  }
  const takeChanges = () => {
    const taken = changed
    changed = new Map()
    return taken
  }

  watch(outlineStore.getState(), data.initialOutlineState)
  takeChanges()
  outlineStore.subscribe(watch)

  const act: User["act"] = (what, step, taking = "anyText") => {
    const { objectId } = outlineStore.getState()
    isActing = true
    try {
      return step()
    } finally {
      isActing = false
      lives.dig(changed.keys())
      for (const [word, { before, left, place }] of takeChanges()) {
        const event = `${name} ${what}: ${place}`
        // A line that was moved on another device may be in two notes, and the open one counts.
        const isInSight = [...left].some(key => !key || parseTreeKey(key).objectId === objectId)
        const isGone = isTaken(before, shown.get(word)!)
        const mayGo = taking === "anyText" || (taking === "ownText" && handled.has(word))
        if (isGone && mayGo) lives.letGo([word], `${event}, and takes it away`)
        else lives.tell([word], event)
        if (!isGone && mayGo && copiesIn(shown.get(word)!) < copiesIn(before)) {
          lives.takeCopy(word, name)
        }
        if (isGone && !mayGo && isInSight)
          faults.push(`${event} took ${word} away\n${lives.account(word)}`)
        handled.add(word)
      }
    }
  }
  const user: User = {
    name,
    client,
    data,
    random,
    lives,
    faults,
    offer: null,
    isGone: false,
    act,
    write: (what, step) => {
      if (user.isGone) return false
      const word = lives.create(name)
      unsaved.add(word)
      lives.tell([word], `${name} ${what}`)
      let isWritten = false
      try {
        isWritten = act(what, () => step(word), "keepsText")
      } finally {
        if (!isWritten) {
          unsaved.delete(word)
          lives.forget(word)
        }
      }
      return isWritten
    },
    tellUnsaved: what => lives.tell(unsaved, `${name} ${what}`),
    crash: () => lives.loseUnsaved(unsaved, `${name} crashed before it was saved`),
  }
  data.setToaster({
    show: toast => {
      if (toast.action) user.offer = toast
    },
    dismiss: () => {},
  })
  return user
}
