/** The first lines of notes, for cards. Cards that appear together share one request. */
import { useEffect, useMemo } from "react"
import { dataStore } from "#data/store/dataStore.ts"
import { type BlockTree, treeKey } from "#model/blocks/block.ts"
import { childrenOf, walkBlocks } from "#model/blocks/treeReading.ts"
import { collapseSpace, contentDisplayText } from "#model/content/contentText.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"

interface PreviewLine {
  /** The kind of the block. */
  readonly kind?: string
  readonly text: string
}

const linesOfNote = 4
const keptNotes = 1500
const batchMs = 16
const firstRetryMs = 5000
const longestRetryMs = 300_000

interface Previews {
  /** By the id of the note. */
  readonly lines: ReadonlyMap<string, readonly PreviewLine[]>
  /** Rises when cards without an answer should ask again. */
  readonly round: number
}

const previewStore = createStateStore<Previews>({ lines: new Map(), round: 0 })

/** The version of each note for which lines were last asked. */
const asked = new Map<string, number>()
let waiting = new Set<string>()
let retryMs = firstRetryMs
let retryTimer: ReturnType<typeof setTimeout> | undefined

const askAgainLater = (): void => {
  if (retryTimer) return
  retryTimer = setTimeout(() => {
    retryTimer = undefined
    previewStore.setState(({ round }) => ({ round: round + 1 }))
  }, retryMs)
  retryMs = Math.min(2 * retryMs, longestRetryMs)
}

const readLines = (value: unknown): PreviewLine[] | null =>
  Array.isArray(value)
    ? value.filter((line): line is PreviewLine => isRecord(line) && typeof line.text === "string")
    : null

const ask = async (): Promise<void> => {
  const ids = [...waiting]
  waiting = new Set()
  const answer = await dataStore
    .notePreviews({ objectIds: ids, max: linesOfNote })
    .catch(() => ({ previews: {} as Readonly<Record<string, unknown>> }))
  if (ids.some(id => readLines(answer.previews[id]))) retryMs = firstRetryMs
  else askAgainLater()
  const lines = new Map(previewStore.getState().lines)
  for (const id of ids) {
    const read = readLines(answer.previews[id])
    // No answer yet, so the next drawing asks again.
    if (!read) asked.delete(id)
    else {
      lines.delete(id)
      lines.set(id, read)
    }
  }
  for (const id of [...lines.keys()].slice(0, Math.max(0, lines.size - keptNotes))) {
    lines.delete(id)
    asked.delete(id)
  }
  previewStore.setState({ lines })
}

const request = (id: string, lastUpdated: number): void => {
  if (asked.get(id) === lastUpdated) return
  asked.set(id, lastUpdated)
  if (!waiting.size) setTimeout(() => void ask(), batchMs)
  waiting.add(id)
}

/** The first lines of a note that is loaded here: it also has what was just written, or written offline. */
const linesOfTree = (tree: BlockTree): PreviewLine[] => {
  const titleOf = (id: string) => outlineStore.getState().objects.get(id)?.title
  const lines: PreviewLine[] = []
  walkBlocks(tree, childrenOf(tree, null), id => {
    const { kind, content } = tree.blocks.get(id)!
    const text = collapseSpace(contentDisplayText(content, titleOf))
    if (text) lines.push({ text, ...(kind && { kind }) })
    return lines.length < linesOfNote ? "into" : "end"
  })
  return lines
}

/** Undefined until the lines are known. A changed note keeps its old lines until new ones arrive. */
export const useNotePreview = (
  objectId: string,
  lastUpdated: number,
  enabled = true,
): readonly PreviewLine[] | undefined => {
  const tree = useOutlineStore(({ trees }) =>
    enabled ? trees.get(treeKey(objectId, "notes")) : undefined,
  )
  const own = useMemo(() => (tree ? linesOfTree(tree) : []), [tree])
  const isAsked = enabled && !own.length
  const round = useStateStore(previewStore, state => state.round)
  useEffect(() => {
    if (isAsked) request(objectId, lastUpdated)
  }, [objectId, lastUpdated, isAsked, round])
  const sent = useStateStore(previewStore, ({ lines }) => lines.get(objectId))
  return isAsked ? sent : enabled ? own : undefined
}
