/** Blocks that contain the name of the note. A button in each of them turns the name into a link. */
import { useCallback, useEffect, useMemo, useRef, useState } from "react"
import { showServerBusy } from "#data/api/apiClient.ts"
import type { HitsInContext, ServerHit } from "#data/api/readEndpoints.ts"
import { loadBody } from "#data/bodies/bodyLoading.ts"
import { openedBodyArrives } from "#data/bodies/bodySubscriptions.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { pendingChangeCount } from "#data/sync/syncDatabase.ts"
import { normalizePart } from "#model/blocks/block.ts"
import { mentionFinder } from "#model/find/mentions.ts"
import { translate } from "#model/i18n/translate.ts"
import { dispatch, outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { longerNames, mentionNames } from "#model/titles/mentionNames.ts"
import { BacklinkSource, HitPath, hitSeparator } from "#outline/references/BacklinkHit.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { useSteadyRows } from "#shared/controls/useSteadyRows.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { ClampedHit, groupHitRowsByObject, type HitRow } from "#shared/objectDisplay/ClampedHit.tsx"
import { FoundLine } from "../hits/FoundLine.tsx"
import { useHitHighlight } from "../hits/HitText.tsx"
import { hitsPerGroup, MoreSources } from "./BacklinkList.tsx"
import type { BacklinksViewPrefs, GroupPages } from "./backlinkEntries.ts"

// Finds blocks that name a note without linking to it, and turns names into links

export const mentionLimit = 500
/**
 * The pauses before a request, in milliseconds. The server has to read all texts, so
 * repeated requests wait longer.
 */
const delays = { first: 200, again: 5000 }

/**
 * Host and block id together, so the same block shown under two hosts has two panes. keepEdited
 * compares this string with the edited pane, so the rows drawn below must build theirs with the
 * same function.
 */
const mentionPane = (host: string, blockId: string): string => `mention:${host}:${blockId}`

/** The name as it was found in the block. */
const mentionedName = ({ name }: ServerHit): string => textOf(name)

/**
 * The state before the first answer, and what stands in for an answer when a request fails.
 */
const nothing: HitsInContext = { rows: [], ancestors: [] }

/** Keeps the row that the user writes in, even when the name in it was deleted. */
const keepEdited = (next: HitsInContext, before: HitsInContext, host: string): HitsInContext => {
  // A row that the new answer still has isn't added twice. If the old rows are a and b, the answer
  // has only a, and the user writes in b, the result is a, b, with the ancestors of b carried over
  // too.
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

/**
 * Each change of the note, its names or the data version restarts a timer, and a read follows when
 * it runs out. Reads of one hook run one after the other, and an answer counts only while the
 * effect that asked for it is current.
 */
export const useUnlinkedMentions = (objectId: string, host: string) => {
  // Joined into one string because the effect compares its dependencies by identity: an equal
  // string doesn't restart it, a new array would. An unknown object gives an empty string, and
  // then nothing is requested.
  const names = useOutlineStore(({ objects }) => {
    const object = objects.get(objectId)
    return object ? mentionNames(object).join("\n") : ""
  })
  // Used only as a dependency of the effect, so that changed data leads to another request.
  const dataVersion = useOutlineStore(state => state.dataVersion)
  const [found, setFound] = useState(nothing)
  // The question that was sent last. An empty string makes the next pause the short one.
  const lastKey = useRef("")
  // The latest request with its failure swallowed, so that waiting for it never throws.
  const running = useRef<Promise<unknown>>(Promise.resolve())
  useEffect(() => {
    if (!names) return
    const key = [host, objectId, names].join("\n")
    let isWanted = true
    let timer: ReturnType<typeof setTimeout>
    const read = async (isRepeated = false) => {
      await running.current
      await openedBodyArrives(objectId)
      // The server doesn't know yet what was just written or undone here, so
      // its answer may be outdated.
      const isBehind = (await pendingChangeCount().catch(() => 0)) > 0
      // The effect may have been cleaned up during the waits above. Leaving before the key is
      // stored means that only a question really sent lengthens the next pause.
      if (!isWanted) return
      lastKey.current = key
      const asked = names.split("\n")
      const request = dataStore.unlinkedMentions({
        objectId,
        names: asked,
        longerNames: longerNames(outlineStore.getState().objects, asked),
        limit: mentionLimit,
      })
      // Only this copy hides the failure. The await below still gets it.
      running.current = request.catch(() => {})
      try {
        const next = await request
        if (!isWanted) return
        setFound(before => keepEdited(next, before, host))
        // Asks once more if changes were pending before the request. The repeated read sets no
        // further timer, so a queue that stays full can't cause an endless series. The cleanup
        // clears this timer too.
        if (isBehind && !isRepeated) timer = setTimeout(() => void read(true), delays.again)
      } catch (error) {
        if (!isWanted) return
        // When the server is busy, the rows stay and the next question waits only briefly. After
        // another failure the list is emptied, except for the row being edited.
        if (showServerBusy(error)) lastKey.current = ""
        else setFound(before => keepEdited(nothing, before, host))
      }
    }
    // An edit elsewhere leaves the key as it was, so the pause is 5000 ms; a new alias changes the
    // key, so it is 200 ms. Every further change during the pause starts it anew.
    timer = setTimeout(() => void read(), key === lastKey.current ? delays.again : delays.first)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [objectId, host, names, dataVersion])
  // Sends nothing itself. It only lets the next run of the effect wait 200 ms instead of 5000.
  const soon = useCallback(() => {
    lastKey.current = ""
  }, [])
  return { ...found, soon }
}

/** Expects rows of a single note. */
const linkMentionRows = async (rows: readonly ServerHit[], targetId: string): Promise<void> => {
  // The first row stands for all, and without rows nothing happens.
  const objectId = rows[0]?.object_id
  if (!objectId) return
  // Has to finish before the first dispatch. If it fails, nothing has been changed and the caller
  // gets the error.
  await loadBody(objectId)
  // A dispatch is aimed at a single part, so rows from two parts of the note need two of them.
  for (const [part, items] of groupBy(rows, row => normalizePart(row.part))) {
    dispatch(
      {
        type: "linkMentions",
        items: items.map(row => ({ id: row.id, text: mentionedName(row) })),
        targetId,
        longerNames: longerNames(outlineStore.getState().objects, [
          ...new Set(items.map(mentionedName)),
        ]),
      },
      undefined,
      { objectId, part },
    )
  }
}

interface MentionListProps extends HitsInContext, Pick<BacklinksViewPrefs, "layout"> {
  /**
   * Must be the host given to useUnlinkedMentions, or the edited row isn't recognised there.
   */
  readonly host: string
  readonly targetId: string
  /** Asks for the list again in a moment. */
  readonly soon: () => void
  readonly pages: GroupPages
}

export const MentionList = ({
  rows: latestRows,
  ancestors: latestAncestors,
  host,
  targetId,
  soon,
  pages,
  layout,
}: MentionListProps) => {
  // State instead of a ref, so that the list is drawn again once its element exists and the hooks
  // below receive it.
  const [list, setList] = useState<HTMLElement | null>(null)
  // Linked mentions leave. Whoever goes down the list would otherwise link the wrong ones.
  const latest = { rows: latestRows, ancestors: latestAncestors }
  const pressed = useSteadyRows(
    latest,
    targetId,
    useMemo(() => ({ current: list }), [list]),
  )
  // From here on the held rows count, not the latest ones, which are only the fallback.
  const [{ rows, ancestors } = latest] = pressed.values()
  const names = [...new Set(rows.map(mentionedName))]
  // The array of names is new at each drawing, so the memo depends on its joined text.
  const findMention = useMemo(
    () => mentionFinder(longerNames(outlineStore.getState().objects, names)),
    [names.join("\n")],
  )
  // The selector relies on the data attributes set in the markup below and on those of the parts
  // drawn inside it.
  useHitHighlight(
    list,
    names,
    "[data-mention-hit] :is([data-block-text], [data-cell]), [data-unlinked-mention] [data-hit-name]",
    "mention-hit",
    findMention,
  )
  // These are all rows found in a source, used for its count and for linking all at once,
  // including rows that are folded away. The limit per source applies to the rows in outer.
  const groups = [...groupBy(rows, row => row.object_id)]
  const outer = groupHitRowsByObject(rows, ancestors)
  // The key is cleared first, so that the change made by linking is followed by a quick request.
  // Callers pass one row or one group, which keeps to a single note.
  const link = (linked: readonly ServerHit[]) => {
    soon()
    linkMentionRows(linked, targetId).catch(showSaveFailure)
  }
  const mention = ({ row, path }: HitRow<ServerHit>, first: boolean) => {
    const part = normalizePart(row.part)
    return (
      <div key={row.id} data-unlinked-mention={row.id} className={hitSeparator(first)}>
        <HitPath id={row.id} objectId={row.object_id} path={path} part={part} />
        <div className="flex items-start gap-2">
          <div data-mention-hit="" className="min-w-0 flex-1">
            <ClampedHit
              pane={mentionPane(host, row.id)}
              labels={{
                expand: translate("backlinks.expandHit"),
                collapse: translate("backlinks.collapseHit"),
              }}
            >
              <FoundLine row={row} pane={mentionPane(host, row.id)} />
            </ClampedHit>
          </div>
          <Button size="sm" look="quiet" onClick={() => link([row])}>
            {translate("backlinks.link")}
          </Button>
        </div>
      </div>
    )
  }
  // With 45 sources and 20 shown, 25 remain. With 12 sources the number passed on is -8.
  return (
    <>
      <div ref={setList} data-unlinked="" data-layout={layout} className="backlink-list">
        {groups.slice(0, pages.count).map(([objectId, mentions]) => {
          const [first] = mentions as [ServerHit]
          const shown = outer.get(objectId) ?? []
          // Folded only while there are more rows than the limit and the user hasn't expanded this
          // source.
          const isCut = shown.length > hitsPerGroup && !pages.expanded.has(objectId)
          return (
            <article
              key={objectId}
              data-row={objectId}
              data-mention-source={objectId}
              data-list-card={objectId}
              className="backlink-card border border-dashed border-border bg-transparent!"
            >
              <div className="flex items-center gap-2">
                <div className="min-w-0 flex-1">
                  <BacklinkSource
                    source={objectId}
                    classId={textOf(first.object_class_id)}
                    title={textOf(first.title)}
                    count={mentions.length}
                    places={translate("backlinks.places", { v0: mentions.length })}
                  />
                </div>
                {mentions.length > 1 && (
                  <Button size="sm" look="quiet" onClick={() => link(mentions)}>
                    {translate("backlinks.linkAll")}
                  </Button>
                )}
              </div>
              {shown
                .slice(0, isCut ? hitsPerGroup : undefined)
                .map((hit, index) => mention(hit, index === 0))}
              {isCut && (
                <Button
                  look="quiet"
                  size="sm"
                  data-show-all=""
                  onClick={() => pages.expand(objectId)}
                >
                  {translate("backlinks.showAll", { v0: shown.length })}
                </Button>
              )}
            </article>
          )
        })}
      </div>
      <MoreSources remaining={groups.length - pages.count} onMore={pages.more} />
    </>
  )
}
