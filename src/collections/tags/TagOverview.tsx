/** All tags, either as a wall on which often used ones are larger, or as a list for tidying up. */

import { BrushCleaning, Hash, Plus, Search } from "lucide-react"
import { type ReactNode, useEffect, useMemo, useState } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { openObjectFrom } from "#core/navigation/links/linkClicks.tsx"
import { navigateToHref } from "#core/navigation/routes/router.ts"
import { searchQuery } from "#core/navigation/routes/routes.ts"
import { ensureTag, ensureTagParents } from "#data/objects/tags.ts"
import { usePref } from "#data/prefs/preference.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { splitTitlePath } from "#model/titles/titleKeys.ts"
import { TagChip } from "#objects/links/Tags.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { EmptyState } from "#shared/controls/Placeholders.tsx"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { NewTitleField } from "../controls/NewTitleField.tsx"
import { TagList } from "./TagList.tsx"
import {
  setTagWall,
  type TagEntry,
  type TagSort,
  tagWallPref,
  tagWallSections,
  useTagStats,
} from "./tagStats.ts"

/**
 * Swaps a button for a title field and back. isNaming goes back to false in two ways: after a tag
 * has been made, or when the field reports that it was left.
 */
const NewTagButton = () => {
  const [isNaming, setNaming] = useState(false)
  if (!isNaming) {
    return (
      <Button size="sm" data-new-tag="" onClick={() => setNaming(true)}>
        <Plus aria-hidden className="size-3.5" />
        {translate("tagWall.newTag")}
      </Button>
    )
  }
  // Runs unawaited from onCreate, so every failure has to be dealt with in here. When ensureTag
  // rejects, the lines that empty and close the field are skipped, and the typed title stays for
  // another try.
  const create = async (title: string, field: HTMLInputElement) => {
    // The opener is taken before the await, while the field is surely still in the page. By the
    // time the id is known the field may have been left, and setNaming(false) removes it in any
    // case.
    const open = openObjectFrom(field)
    try {
      const { id } = await ensureTag(title)
      field.value = ""
      setNaming(false)
      open(id)
    } catch (error) {
      toastFailure(error)
    }
  }
  return (
    <NewTitleField
      label={translate("tagWall.newTag")}
      placeholder={translate("tagWall.newTagPlaceholder")}
      onCreate={(title, field) => void create(title, field)}
      onLeave={() => setNaming(false)}
    />
  )
}

interface ChipsProps {
  readonly entries: readonly TagEntry[]
  /**
   * Set by TagLevels, where the enclosing card and the headings already give the path that leads
   * to a tag.
   */
  readonly leafOnly?: boolean
  readonly large?: boolean
}

/**
 * Draws the given entries side by side and ignores their children, so a caller that wants the tree
 * has to go through TagLevels. The id is the key, so a tag may stand only once in one list.
 */
const Chips = ({ entries, leafOnly = false, large = false }: ChipsProps) => (
  // Large names have more space around them. This keeps them in line with the small ones.
  <div className={classNames("flex flex-wrap gap-x-2.5 gap-y-1 touch:gap-y-2", large && "-ms-2")}>
    {entries.map(({ tag, total, sameName }) => (
      <TagChip
        key={tag.id}
        id={tag.id}
        objectIcon
        count={total.notes}
        sameName={sameName}
        leafOnly={leafOnly}
        large={large}
      />
    ))}
  </div>
)

/**
 * Draws one level of the tree and calls itself for the next. All entries of the level come first
 * as chips, then each one that has children gets an indented block. With entries b and d, where b
 * has the child c, this gives the chips b and d, then the heading "b /" with the chip c below it.
 * An entry without children ends the descent, so the tree must not contain a loop.
 */
const TagLevels = ({ entries }: { readonly entries: readonly TagEntry[] }) => (
  <>
    <Chips entries={entries} leafOnly />
    {entries
      .filter(({ children }) => children.length > 0)
      .map(({ tag, children }) => (
        <div
          key={tag.id}
          data-tag-level={tag.title}
          className="mt-1.5 grid gap-1 border-s border-border ps-3"
        >
          <span className="text-xs text-muted-foreground">{`${splitTitlePath(tag.title).leaf} /`}</span>
          <TagLevels entries={children} />
        </div>
      ))}
  </>
)

/**
 * One top tag with everything below it. The total stands in the header and is therefore not passed
 * to the chip as a count. The cards flow in CSS columns, where the gap only separates the columns:
 * mb-3 makes the space between cards in a column, and break-inside-avoid keeps a card from being
 * split over two columns.
 */
const TagCard = ({ entry: { tag, total, sameName, children } }: { readonly entry: TagEntry }) => (
  <article
    data-tag-card={tag.title}
    className="mb-3 break-inside-avoid rounded-lg p-3.5 shadow-[inset_0_0_0_1px_var(--border)]"
  >
    <header className="mb-1.5 flex items-center gap-2">
      <span className="min-w-0 flex-1 font-medium">
        <TagChip id={tag.id} objectIcon sameName={sameName} />
      </span>
      <span className="flex-none text-xs text-muted-foreground tabular-nums">
        {translate("tagWall.cardTotal", { count: total.notes })}
      </span>
    </header>
    <TagLevels entries={children} />
  </article>
)

const Group = ({ title, children }: { readonly title: string; readonly children: ReactNode }) => (
  <section className="mt-7">
    <h2 className="mb-2.5 text-xs font-medium text-muted-foreground">{title}</h2>
    {children}
  </section>
)

interface WallProps {
  /**
   * Taken from the hook's return type, so the two cannot drift apart.
   */
  readonly stats: ReturnType<typeof useTagStats>
  readonly sort: TagSort
  readonly query: string
}

const Wall = ({ stats, sort, query }: WallProps) => {
  // Kept in Wall, so the single tags stay unfolded while a search comes and goes, but are folded
  // again after a switch to the list and back, which unmounts Wall.
  const [hasSingles, setSingles] = useState(false)
  // The time is read inside the memo and is not a dependency. A wall that is left open keeps the
  // sections worked out for the earlier moment until the stats, the sort order or the query
  // change.
  const { recent, flat, cards, singles, found } = useMemo(
    () => tagWallSections(stats, sort, query, Date.now()),
    [stats, sort, query],
  )
  // Matches replace all sections of the wall. The test is for the array itself and not for its
  // length, because an empty array is truthy: a search without matches ends here with the message,
  // while a missing found goes on to the sections.
  if (found) {
    return found.length ? (
      <Chips entries={found} />
    ) : (
      <p className="text-sm text-muted-foreground">{translate("tagWall.noMatch", { q: query })}</p>
    )
  }
  // A section without entries is left out together with its heading. The number of single tags is
  // only on the button while they are folded away.
  return (
    <>
      {recent.length > 0 && (
        <div data-tag-recent="">
          <Group title={translate("tagWall.recent", { count: 7 })}>
            <Chips entries={recent} large />
          </Group>
        </div>
      )}
      {flat.length > 0 && (
        <div data-tag-flat="" className="mt-7">
          <Chips entries={flat} />
        </div>
      )}
      {cards.length > 0 && (
        <div data-tag-cards="">
          <Group title={translate("tagWall.groups", { count: cards.length })}>
            <div className="columns-[15rem] gap-3">
              {cards.map(entry => (
                <TagCard key={entry.tag.id} entry={entry} />
              ))}
            </div>
          </Group>
        </div>
      )}
      {singles.length > 0 && (
        <div data-tag-singles="" className="mt-7 grid justify-items-start gap-2.5">
          <Button
            size="sm"
            look="quiet"
            className="-ms-2.5"
            onClick={() => setSingles(!hasSingles)}
          >
            {hasSingles
              ? translate("tagWall.hideSingles")
              : translate("tagWall.singles", { count: singles.length })}
          </Button>
          {hasSingles && <Chips entries={singles} />}
        </div>
      )}
    </>
  )
}

/**
 * Holds what both views share. Sort order and query are passed to the wall and the list alike, so
 * a switch of view keeps the search. The query is plain state and is gone when the page is left,
 * whereas sort and view live in the preference and are changed through setTagWall, each control
 * passing only its own key.
 */
export const TagOverview = () => {
  useLanguage()
  const stats = useTagStats()
  const { sort, view } = usePref(tagWallPref)
  const [query, setQuery] = useState("")
  // Without tags neither view is drawn, so a query typed then shows the empty state and not the
  // message about missing matches.
  const hasTags = stats.all.length > 0
  // Runs once per mount. The page doesn't wait for it and draws from the stats at hand, and a
  // failure raises no message.
  useEffect(() => {
    ensureTagParents().catch(() => {})
  }, [])
  return (
    <div data-tag-overview="">
      <header className="mb-4 flex flex-wrap items-center gap-2.5 [&>.lucide]:size-6">
        <ClassIcon classId={classIds.tag} className={classIconColor(classIds.tag)} />
        <h1 className="page-title">{classLabel(classIds.tag)}</h1>
        <span
          data-object-count={stats.all.length}
          className="me-auto text-sm text-muted-foreground tabular-nums"
        >
          {formatNumber(stats.all.length)}
        </span>
        <SegmentedControl
          label={translate("tagList.view")}
          value={view}
          onChange={next => setTagWall({ view: next })}
          options={[
            { value: "wall", label: translate("tagList.viewWall") },
            { value: "list", label: translate("tagList.viewList") },
          ]}
        />
        <Button
          size="sm"
          look="quiet"
          data-tag-tidy-open=""
          onClick={() =>
            navigateToHref(`/notes${searchQuery({ type: classIds.tag, tidy: "true" })}`)
          }
        >
          <BrushCleaning aria-hidden className="size-3.5" />
          {translate("tagTidy.title")}
        </Button>
        <NewTagButton />
      </header>
      <div className="mb-5 flex flex-wrap items-center gap-3">
        <label className="relative flex min-w-48 flex-1 items-center">
          <Search aria-hidden className="absolute start-2.5 size-4 text-muted-foreground" />
          <input
            type="search"
            data-tag-search=""
            data-keeps-focus=""
            aria-label={translate("tagWall.searchTags")}
            placeholder={translate("tagWall.searchTags")}
            value={query}
            onChange={event => setQuery(event.target.value)}
            onKeyDown={event => {
              // Escape is used up here only when there is text to clear. With "jap" in the field
              // the first Escape empties it and goes no further, and a second one finds the query
              // empty and passes on to the handlers above. While an input method is composing,
              // Escape belongs to that and must not wipe the query.
              if (event.key !== "Escape" || isComposingKey(event.nativeEvent) || !query) return
              event.stopPropagation()
              setQuery("")
            }}
            className="field ps-8.5!"
          />
        </label>
        <SegmentedControl<TagSort>
          label={translate("tagWall.sort")}
          segmentClassName="flex-none"
          value={sort}
          onChange={next => setTagWall({ sort: next })}
          options={[
            { value: "count", label: translate("tagWall.sortCount") },
            { value: "name", label: translate("tagWall.sortName") },
            { value: "recent", label: translate("tagWall.sortRecent") },
          ]}
        />
      </div>
      {!hasTags && <EmptyState icon={Hash}>{translate("tagWall.empty")}</EmptyState>}
      {hasTags &&
        (view === "list" ? (
          <TagList roots={stats.roots} sort={sort} query={query} />
        ) : (
          <Wall stats={stats} sort={sort} query={query} />
        ))}
    </div>
  )
}
