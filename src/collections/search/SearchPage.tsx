/**
 * Full-text search. It shows notes whose names contain the query, and below them every
 * note with matching blocks.
 */
import { Search, X } from "lucide-react"
import { type ReactNode, useEffect, useMemo, useRef, useState } from "react"
import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { navigateToHref, useRouteSearch } from "#core/navigation/routes/router.ts"
import { searchQuery } from "#core/navigation/routes/routes.ts"
import { useUnfolded } from "#core/navigation/tabs/unfolded.ts"
import type { ServerHit } from "#data/api/readEndpoints.ts"
import { liveObjects } from "#data/objects/findObjects.ts"
import { normalizePart } from "#model/blocks/block.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { type RankedObject, rankObjectsByTitle } from "#model/titles/nameMatching.ts"
import { HitPath } from "#outline/references/BacklinkHit.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { useHasFinePointer, useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import type { HitRow } from "#shared/objectDisplay/ClampedHit.tsx"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { PathTitle } from "#shared/objectDisplay/TitlePaths.tsx"
import { FoundLine, useIsGone } from "../hits/FoundLine.tsx"
import { HitText, useHitHighlight } from "../hits/HitText.tsx"
import { useVirtualWindow } from "../lists/useVirtualWindow.ts"
import { hitsPerNote, useSearchGroups, useSearchHits } from "./useSearchResults.ts"

const snippetContext = 40
/**
 * Pixels for each row. The virtual list calculates with these numbers, and the rows are drawn at
 * exactly this height.
 */
const rowHeights = { pointer: 34, finger: 44 }

interface SearchPageObjectsProps {
  readonly found: readonly RankedObject[]
  readonly query: string
}

/** The notes whose names contain the query. For a single letter, that is most of a library. */
const SearchPageObjects = ({ found, query }: SearchPageObjectsProps) => {
  const isPhoneWidth = useIsPhoneWidth()
  const hasFinePointer = useHasFinePointer()
  // The low rows need both a fine pointer and a wide window. A tablet used by touch gets 44, and
  // so does a narrow window with a mouse.
  const height = hasFinePointer && !isPhoneWidth ? rowHeights.pointer : rowHeights.finger
  const { ref, items, before, after } = useVirtualWindow({
    count: found.length,
    // Must be the height that the rows get in their style. If the two differed, the spacers before
    // and after would no longer match the rows they stand for, and scrolling would jump.
    sizeOf: () => height,
    // The index is below count, which is the length of the same list, so the entry exists. Keying
    // by id lets a row stay the same when the ranking moves it.
    keyOf: index => found[index]!.object.id,
  })
  // Only rows in or near the view are drawn, between two empty blocks that hold the place of the
  // others. An index beyond a list that has just become shorter gives an empty array, and so no
  // row instead of an error.
  return (
    <div ref={ref}>
      <div aria-hidden style={{ height: before }} />
      {items
        .flatMap(({ index }) => found[index] ?? [])
        .map(({ object, alias }) => (
          <ObjectLink
            key={object.id}
            objectId={object.id}
            data-search-page-object={object.title}
            style={{ height }}
            className="menu-row -mx-2.5 min-h-0! hover:bg-accent"
          >
            <ObjectIcon
              object={object}
              className={`flex-none ${classIconColor(object.objectClassId)}`}
            />
            <span className="min-w-0 truncate">
              <HitText path text={object.title} query={query} context={snippetContext} />
            </span>
            <span className="row-hint">
              {alias ? (
                <>
                  {translate("formatToolbar.alias")}{" "}
                  <HitText text={alias} query={query} context={snippetContext} />
                </>
              ) : (
                classLabel(object.objectClassId)
              )}
            </span>
          </ObjectLink>
        ))}
      <div aria-hidden style={{ height: after }} />
    </div>
  )
}

/**
 * The first hit of a card has no dashed line above it, as there is nothing to divide it from.
 */
interface SearchPageHitProps {
  readonly hit: HitRow<ServerHit>
  readonly first: boolean
}

/** A block that contains the query, as an outline that can be edited right there. */
const SearchPageHit = ({ hit: { row, path }, first }: SearchPageHitProps) => {
  const { id, object_id: objectId } = row
  // A block may disappear while its hit is still in the loaded results. It is then left out here,
  // without a new search.
  if (useIsGone(row)) return null
  return (
    <div
      data-search-page-block={id}
      className={first ? "" : "mt-1 border-t border-dashed border-border pt-1"}
    >
      <HitPath id={id} objectId={objectId} path={path} part={normalizePart(row.part)} />
      <div data-search-hit="">
        <FoundLine row={row} pane={`search:${id}`} />
      </div>
    </div>
  )
}

const cardsPerStep = 30
/**
 * A folded card with 12 loaded hits draws 5 and offers a button to show all 12.
 */
const hitsPerCard = 5
const urlDelayMs = 250

type Show = "all" | "objects" | "blocks"
type Sort = "recent" | "most"

/**
 * A view is replaced as a whole and not changed in place. Each setter copies it with one field
 * changed, and the set of expanded notes is copied as well before an id is added.
 */
interface ListView {
  readonly show: Show
  readonly sort: Sort
  /** How many cards are shown. */
  readonly count: number
  /** The notes of which all hits are shown. */
  readonly expanded: ReadonlySet<string>
}

const firstView: ListView = {
  show: "all",
  sort: "recent",
  count: cardsPerStep,
  expanded: new Set(),
}

/** The text of the search field. The address follows it, and going to another address replaces it. */
const useQueryField = (): [text: string, setText: (text: string) => void] => {
  // Text and address follow each other, and the ref holds the last address that this hook has seen
  // or written. Typing "ab" writes "ab" after the delay. When the address then says "ab", it
  // equals the ref, so a field that already says "abc" is left alone. Going back to "x" differs
  // from the ref and sets the field to "x".
  const { q = "" } = useRouteSearch<{ readonly q?: string }>()
  const [text, setText] = useState(q)
  const written = useRef(q)
  useEffect(() => {
    // The address may also have changed because of this field, and the user may have typed on since.
    if (q !== written.current) setText(q)
    // Runs before the effect for the text, which then finds both equal and doesn't navigate again
    // for a text that came from the address.
    written.current = q
  }, [q])
  useEffect(() => {
    if (text === written.current) return
    // Each change of the text clears the timer of the one before, so fast typing leads to one
    // navigation, 250 ms after the last change. A text taken over from the address also clears a
    // timer that is still running.
    const timer = setTimeout(() => {
      // Has to be set before navigating. Otherwise the change of address would look like one from
      // elsewhere and overwrite what was typed in the meantime.
      written.current = text
      navigateToHref(`/search${searchQuery({ q: text })}`, true)
    }, urlDelayMs)
    return () => clearTimeout(timer)
  }, [text])
  return [text, setText]
}

/**
 * Serves the search as a whole as well as a single card, each with its own way to try again.
 */
const Failure = ({ text, onRetry }: { readonly text: string; readonly onRetry: () => void }) => (
  <span data-search-failed="">
    {text}{" "}
    <button type="button" className="underline underline-offset-4" onClick={onRetry}>
      {translate("searchPage.retry")}
    </button>
  </span>
)

/** Asks for more notes shortly before the last one is reached. */
const MoreSentinel = ({ onReach }: { readonly onReach: () => void }) => {
  // The element is kept in state and not in a ref, so that the effect runs once it exists.
  const [element, setElement] = useState<HTMLElement | null>(null)
  const latest = useRef(onReach)
  // Updated at each drawing, so the observer calls the newest callback, which holds the current
  // view, without being made again.
  latest.current = onReach
  useEffect(() => {
    if (!element) return
    // An observer reports once when it starts and then only when crossing changes. The page gives
    // the sentinel a new key after each step, so a new observer starts and reports again if the
    // end is still within reach. The margin of 600px makes it report that far ahead. If no
    // scrolling ancestor is found, the root is null, which means the viewport.
    const observer = new IntersectionObserver(
      ([entry]) => {
        if (entry?.isIntersecting) latest.current()
      },
      { root: element.closest(attributeSelector("scroll")), rootMargin: "600px" },
    )
    observer.observe(element)
    return () => observer.disconnect()
  }, [element])
  return <div ref={setElement} aria-hidden className="h-px" />
}

const SectionHeading = ({ children }: { readonly children: ReactNode }) => (
  <h2 className="mb-2 text-xs font-medium text-muted-foreground">{children}</h2>
)

/**
 * The query comes from the address, not directly from the field. Names are ranked here in the
 * client, while the groups say which notes have matching blocks and how many. The blocks
 * themselves are then asked for only for the cards that are drawn, so that a long result doesn't
 * load everything at once.
 */
export const SearchPage = () => {
  useLanguage()
  const objects = useOutlineStore(state => state.objects)
  const [text, setText] = useQueryField()
  const { q = "" } = useRouteSearch<{ readonly q?: string }>()
  const query = q.trim()
  const [list, setList] = useState<HTMLElement | null>(null)
  // The view is stored under a key that includes the query, so each query has its own number of
  // cards and its own expanded notes. Null means that nothing has been changed for this query yet.
  const [kept, setView] = useUnfolded<ListView | null>(`search:${query}`, null)
  // The next query begins at its top, with the order that was chosen for this one.
  const chosen = useRef(firstView)
  // For a new query only show and sort are taken over. After 90 cards sorted by most hits, the
  // next query begins with 30 cards, none expanded, still sorted by most hits.
  const view = kept ?? { ...firstView, show: chosen.current.show, sort: chosen.current.sort }
  // Written after the line above has read it, so that the ref holds the view of the previous
  // drawing there and the current one from here on.
  chosen.current = view
  const { show, sort } = view

  // Names are ranked without a limit, because the virtual list draws just a part of them and the
  // summary needs the full number. An empty query finds nothing.
  const found = query ? rankObjectsByTitle(liveObjects(), query, Number.POSITIVE_INFINITY) : []
  const { groups, onDevice, failure, isLoading: isSearching, retry } = useSearchGroups(query)
  // The server may answer before the device has read which notes there are.
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading") || isSearching
  // A note that one writes in keeps its place in the list. The server sends the last edited ones first.
  const times = useMemo(
    () => new Map(groups.map(({ object_id: id }) => [id, objects.get(id)?.lastUpdated ?? 0])),
    [groups],
  )
  // A note that had no record when the groups came counts as 0. Where times are equal the order of
  // the groups stays, since sorting is stable.
  const timeOf = ({ object }: { readonly object: ObjectRecord }) => times.get(object.id) ?? 0
  // Groups whose note isn't in the store are dropped, and so don't count in the totals either. By
  // most, 7 hits come before 3, whatever the closeness. By recent, that term is 0, so the smaller
  // closeness comes first, and among equals the later edit. A missing closeness counts as 0, the
  // same as the closest.
  const notes = groups
    .flatMap(({ object_id, n, closeness = 0 }) => {
      const object = objects.get(object_id)
      return object ? [{ object, n, closeness }] : []
    })
    .sort(
      (a, b) =>
        (sort === "most" ? b.n - a.n : 0) || a.closeness - b.closeness || timeOf(b) - timeOf(a),
    )
  // Adds up the hits that the groups report, not those that are loaded. Two notes with 7 and 3
  // hits give 10 before any card has its blocks.
  const total = notes.reduce((sum, { n }) => sum + n, 0)
  // If only names are shown there are no cards, and so no blocks are asked for. With 70 notes the
  // steps show 30, 60 and then all 70, and the sentinel goes away because 70 is no longer above
  // the count of 90.
  const cards = show === "objects" ? [] : notes.slice(0, view.count)
  // Notes whose hits are already on the device are left out of the request.
  const hits = useSearchHits(
    query,
    cards.flatMap(({ object }) => (onDevice.has(object.id) ? [] : object.id)),
  )
  useHitHighlight(
    list,
    [query],
    "[data-search-hit] :is([data-block-text], [data-cell], .file-name, .video-title), [data-search-page-block] [data-hit-name]",
    "search-hit",
  )

  // The order matters. While loading, both numbers may still be 0, which must not read as no
  // results, and a failure must not either.
  const summary = () => {
    if (isLoading) return translate("searchPage.searching")
    if (failure) return <Failure text={translate(failure)} onRetry={retry} />
    if (!found.length && !total) return translate("searchDialog.noResults")
    return translate("searchPage.summary", { v0: found.length, v1: total, v2: notes.length })
  }

  return (
    <div data-search-page="" className="text-sm">
      <h1 className="sr-only">{translate("appSidebar.search")}</h1>
      <div className="relative flex items-center">
        <Search aria-hidden className="pointer-events-none absolute start-3 size-4 opacity-60" />
        <input
          // A phone's keyboard would cover half of the results to which one comes back.
          // biome-ignore lint/a11y/noAutofocus: People open the page to search.
          autoFocus={!query || !hasCoarsePointerOnly()}
          type="text"
          aria-label={translate("searchPage.input")}
          placeholder={translate("searchPage.placeholder")}
          value={text}
          onChange={event => setText(event.target.value)}
          className="field h-11! px-10! text-base!"
        />
        {text && (
          <IconButton
            size="sm"
            label={translate("searchPage.clear")}
            className="absolute! end-2"
            onClick={() => setText("")}
          >
            <X aria-hidden className="size-4" />
          </IconButton>
        )}
      </div>
      {query && (
        <>
          <p
            role="status"
            data-search-summary=""
            className="mt-3 min-h-5 text-xs text-muted-foreground"
          >
            {summary()}
          </p>
          <div className="mt-2 mb-6 flex flex-wrap items-center justify-between gap-2">
            <SegmentedControl<Show>
              label={translate("searchPage.show")}
              value={show}
              onChange={next => setView({ ...view, show: next })}
              options={[
                { value: "all", label: translate("searchPage.all") },
                {
                  value: "objects",
                  label: `${translate("objectTable.objects")} ${formatNumber(found.length)}`,
                },
                {
                  value: "blocks",
                  label: `${translate("searchDialog.blocks")} ${isLoading ? "…" : formatNumber(total)}`,
                },
              ]}
            />
            <SegmentedControl<Sort>
              label={translate("searchPage.sort")}
              value={sort}
              onChange={next => setView({ ...view, sort: next })}
              options={[
                { value: "recent", label: translate("searchPage.sortRecent") },
                { value: "most", label: translate("searchPage.sortMost") },
              ]}
            />
          </div>
          {show !== "blocks" && found.length > 0 && (
            <section aria-label={translate("objectTable.objects")} className="mb-8">
              <SectionHeading>{translate("objectTable.objects")}</SectionHeading>
              <SearchPageObjects found={found} query={query} />
            </section>
          )}
          {cards.length > 0 && (
            <section ref={setList} aria-label={translate("searchDialog.blocks")}>
              <SectionHeading>{translate("searchDialog.blocks")}</SectionHeading>
              <div className="grid grid-cols-1 gap-3">
                {cards.map(({ object, n }) => {
                  // Undefined for a note whose hits are on the device, as it was not asked for,
                  // and for one whose answer is not there yet. The dots are drawn only if there
                  // are no loaded hits either.
                  const result = hits.get(object.id)
                  // Hits on the device come first, then those that were asked for, and an empty
                  // list until they arrive.
                  const loaded = onDevice.get(object.id) ?? result?.hits ?? []
                  // An expanded card draws all loaded hits. Those are limited by hitsPerNote, so
                  // if the group reports more, a line below the hits names both numbers.
                  const isExpanded = view.expanded.has(object.id)
                  return (
                    <article
                      key={object.id}
                      data-search-page-note={object.title}
                      data-list-card={object.id}
                      className="rounded-lg bg-muted/60 px-4 py-3"
                    >
                      <header className="mb-1 flex items-baseline gap-2">
                        <ObjectIcon
                          object={object}
                          className={`my-0.5 flex-none self-start ${classIconColor(object.objectClassId)}`}
                        />
                        <ObjectLink
                          objectId={object.id}
                          className="touch-tall min-w-0 wrap-anywhere touch:flex-1 font-medium underline-offset-4 hover:underline"
                        >
                          <PathTitle title={object.title} />
                        </ObjectLink>
                        <span className="ms-auto flex-none text-xs text-muted-foreground">
                          {translate("searchPage.hits", { v0: n })}
                        </span>
                      </header>
                      {!result && !loaded.length && <p className="text-muted-foreground">…</p>}
                      {result?.failure && (
                        <Failure text={translate(result.failure)} onRetry={result.retry} />
                      )}
                      {loaded.slice(0, isExpanded ? undefined : hitsPerCard).map((hit, index) => (
                        <SearchPageHit key={hit.row.id} hit={hit} first={index === 0} />
                      ))}
                      {loaded.length > hitsPerCard && !isExpanded && (
                        <button
                          type="button"
                          className="mt-1 text-xs text-muted-foreground underline-offset-4 hover:underline touch:min-h-11"
                          onClick={() =>
                            setView({ ...view, expanded: new Set(view.expanded).add(object.id) })
                          }
                        >
                          {translate("searchPage.showAll", { v0: loaded.length })}
                        </button>
                      )}
                      {isExpanded && n > hitsPerNote && (
                        <p className="mt-1 text-xs text-muted-foreground">
                          {translate("searchPage.capped", { v0: hitsPerNote, v1: n })}
                        </p>
                      )}
                    </article>
                  )
                })}
              </div>
              {notes.length > view.count && (
                <MoreSentinel
                  key={view.count}
                  onReach={() => setView({ ...view, count: view.count + cardsPerStep })}
                />
              )}
            </section>
          )}
        </>
      )}
    </div>
  )
}
