/** Blocks that name a note without linking to it, and the turning of names into links. */
import { useCallback, useEffect, useRef, useState } from "react"
import { showServerBusy } from "#data/api/apiClient.ts"
import type { HitsInContext, ServerHit } from "#data/api/readEndpoints.ts"
import { loadBody } from "#data/bodies/bodyLoading.ts"
import { openedBodyArrives } from "#data/bodies/bodySubscriptions.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { pendingChangeCount } from "#data/sync/syncDatabase.ts"
import { normalizePart } from "#model/blocks/block.ts"
import { dispatch, outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { aliasesOf } from "#model/titles/objectNames.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import { textOf } from "#shared/lib/textOf.ts"

export const mentionLimit = 500
/** A note that has just been asked for is quiet for a while; the server reads all texts for it. */
const delays = { first: 200, again: 5000 }

export const mentionPane = (host: string, blockId: string): string => `mention:${host}:${blockId}`

/** The name that was found in the block. */
export const mentionedName = ({ name }: ServerHit): string => textOf(name)

const nothing: HitsInContext = { rows: [], ancestors: [] }

/** Rows that somebody writes in stay, also when the name is typed away. */
const keepEdited = (next: HitsInContext, before: HitsInContext, host: string): HitsInContext => {
  const editedPane = outlineStore.getState().editing?.pane
  const ids = new Set(next.rows.map(({ id }) => id))
  const kept = before.rows.filter(({ id }) => !ids.has(id) && mentionPane(host, id) === editedPane)
  if (!kept.length) return next
  return {
    rows: [...next.rows, ...kept],
    ancestors: [
      ...next.ancestors,
      ...before.ancestors.filter(({ hit }) => kept.some(({ id }) => id === hit)),
    ],
  }
}

export const useUnlinkedMentions = (objectId: string, host: string) => {
  const names = useOutlineStore(({ objects }) => {
    const object = objects.get(objectId)
    return object ? [object.title, ...aliasesOf(object)].join("\n") : ""
  })
  const dataVersion = useOutlineStore(state => state.dataVersion)
  const [found, setFound] = useState(nothing)
  const lastKey = useRef("")
  const running = useRef<Promise<unknown>>(Promise.resolve())
  useEffect(() => {
    if (!names) return
    const key = [host, objectId, names].join("\n")
    let isWanted = true
    let timer: ReturnType<typeof setTimeout>
    const read = async (isRepeated = false) => {
      await running.current
      await openedBodyArrives(objectId)
      // The server knows only what has reached it: an edit just made, or undone, is still missing.
      const isBehind = (await pendingChangeCount().catch(() => 0)) > 0
      if (!isWanted) return
      lastKey.current = key
      const request = dataStore.unlinkedMentions({
        objectId,
        names: names.split("\n"),
        limit: mentionLimit,
      })
      running.current = request.catch(() => {})
      try {
        const next = await request
        if (!isWanted) return
        setFound(before => keepEdited(next, before, host))
        if (isBehind && !isRepeated) timer = setTimeout(() => void read(true), delays.again)
      } catch (error) {
        if (!isWanted) return
        if (showServerBusy(error)) lastKey.current = ""
        else setFound(before => keepEdited(nothing, before, host))
      }
    }
    timer = setTimeout(() => void read(), key === lastKey.current ? delays.again : delays.first)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [objectId, host, names, dataVersion])
  const soon = useCallback(() => {
    lastKey.current = ""
  }, [])
  return { ...found, soon }
}

/** All of them stand in one note. */
export const linkMentionRows = async (
  rows: readonly ServerHit[],
  targetId: string,
): Promise<void> => {
  const objectId = rows[0]?.object_id
  if (!objectId) return
  await loadBody(objectId)
  for (const [part, items] of groupBy(rows, row => normalizePart(row.part))) {
    dispatch(
      {
        type: "linkMentions",
        items: items.map(row => ({ id: row.id, text: mentionedName(row) })),
        targetId,
      },
      undefined,
      { objectId, part },
    )
  }
}
