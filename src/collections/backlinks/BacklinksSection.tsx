/**
 * The section under the text of a note: what links to the note, names it, lies below
 * it or was done on its day.
 */

import {
  ArrowUpDown,
  AtSign,
  LayoutGrid,
  Link2,
  ListFilter,
  List as ListIcon,
  ListTree,
  type LucideIcon,
} from "lucide-react"
import { type ReactNode, useMemo } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { useUnfolded } from "#core/navigation/tabs/unfolded.ts"
import { useStoredClasses } from "#data/objects/definitionStores.ts"
import { usePref } from "#data/prefs/preference.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classIds, givesBacklinks } from "#model/objects/builtinClasses.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { propertyBacklinks } from "#model/objects/propertyLinks.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { isTag } from "#model/titles/objectNames.ts"
import { titleNodeOf } from "#model/titles/titleTree.ts"
import { PathChildren } from "#objects/path/PathTree.tsx"
import { useLinkingBlocks } from "#outline/references/useLinkingBlocks.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import {
  Menu,
  MenuCheckboxItem,
  MenuContent,
  MenuRadioGroup,
  MenuRadioItem,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { useTitlePathIndex } from "#shared/objectDisplay/TitlePaths.tsx"
import { tagWallPref } from "../tags/tagStats.ts"
import { tagHierarchy, tagSubtree } from "../tags/tagUsage.ts"
import { BacklinkList, backlinkPanes } from "./BacklinkList.tsx"
import {
  type BacklinkSort,
  backlinkEntries,
  backlinksViewPref,
  countBacklinksByClass,
  setBacklinksView,
  useGroupPages,
} from "./backlinkEntries.ts"
import {
  type BacklinkTab,
  type BacklinkTabView,
  backlinkTabOrder,
  extraTabs,
  pickBacklinkTab,
} from "./backlinkTabs.ts"
import { MentionList, mentionLimit, useUnlinkedMentions } from "./MentionList.tsx"
import "./backlinks.css"

interface BacklinksSectionProps {
  readonly objectId: string
  /** The day, if the note is a daily note. */
  readonly day?: string | undefined
  /** The pane that shows the note. */
  readonly host?: string
}

/**
 * The type demands a label for each way of sorting, and the order of the keys is the order in the
 * menu.
 */
const sortLabels: Readonly<Record<BacklinkSort, Parameters<typeof translate>[0]>> = {
  recent: "backlinks.sortRecent",
  oldest: "backlinks.sortOldest",
  title: "backlinks.sortTitle",
}

/**
 * What a tab button shows. It is filled for all tabs, but only those with something in `counts`
 * are drawn.
 */
interface ShownTab {
  readonly icon: LucideIcon
  readonly label: string
  readonly count: number
  /** There may be more than the count says. */
  readonly hasMore?: boolean
}

/**
 * Stands for an extra tab that has no maker or whose maker returns nothing. Its count of 0 keeps
 * the button away.
 */
const emptyTab: BacklinkTabView = { count: 0, icon: Link2, label: "" }

/**
 * These two are made once, so that they are the same object at each render. A new empty set or
 * array each time would look like a change to whatever compares them.
 */
const noFilter: ReadonlySet<string> = new Set()
const noIds: readonly string[] = []

/** The page of a tag also shows where the tags below it are used, unless the user has turned that off. */
const useIdsBelow = (note: ObjectRecord | undefined): readonly string[] => {
  // Selects the one field, so that the hook returns just the setting that the memo below depends
  // on.
  const withChildren = usePref(tagWallPref, ({ withChildren }) => withChildren)
  const objects = useOutlineStore(state => state.objects)
  // The first id of the subtree is dropped, since the tag itself is already looked up as
  // `objectId`. The memo keeps the same array until the note, the setting or the objects change.
  return useMemo(
    () =>
      note && isTag(note) && withChildren
        ? tagSubtree(tagHierarchy(objects), note.id).slice(1)
        : noIds,
    [note, withChildren, objects],
  )
}

/**
 * Gathers the content of all tabs first, since their counts decide which tabs there are and which
 * is open. Only then are the labels put together and the body of the open tab built. The filter
 * and the paging are held here and not in the lists, so they outlast a change of tab.
 */
export const BacklinksSection = ({ objectId, day, host = "main" }: BacklinksSectionProps) => {
  // The result isn't needed, but the call draws the section again when the language changes.
  // `translate` is called without a language, so nothing else here would show the change.
  useLanguage()
  const objects = useOutlineStore(state => state.objects)
  const classes = useStoredClasses()
  const view = usePref(backlinksViewPref)
  // State is kept for each pane and note: the same note in two panes has its own tab, filter and
  // paging in each, under keys such as `tab:main:` followed by the id.
  const list = `${host}:${objectId}`
  // "tasks" is only the wish to start with. What is really open is settled by pickBacklinkTab,
  // which also sees the counts.
  const [chosen, setChosen] = useUnfolded<BacklinkTab>(`tab:${list}`, "tasks")
  const [filter, setFilter] = useUnfolded(`filter:${list}`, noFilter)
  const linkPages = useGroupPages(`links:${list}`)
  const mentionPages = useGroupPages(`mentions:${list}`)
  const note = objects.get(objectId)

  const alsoIds = useIdsBelow(note)
  // For a tag, blocks that link to the tags below it are looked up as well. The prefix has to be
  // the one that BacklinkList gives to the panes of its hits.
  const { found, fetchSources } = useLinkingBlocks({ objectId, alsoIds }, backlinkPanes(host))
  // `classes` isn't read inside, but it is listed so that the links are filtered again when the
  // stored classes change, since givesBacklinks judges by the class of the source.
  const links = useMemo(
    () =>
      propertyBacklinks(objects, objectId).filter(({ source }) =>
        givesBacklinks(source.objectClassId),
      ),
    [objects, objectId, classes],
  )
  const mentions = useUnlinkedMentions(objectId, host)
  const index = useTitlePathIndex()
  const node = note && titleNodeOf(index, note)
  // The node has to stand for this very note and have children. Otherwise `children` is null, its
  // count becomes 0 and the tab is left out.
  const children = node?.objectId === objectId && node.children.length ? node : null

  const args = { objectId, day, objects }
  // Both the maker and its result may be missing; either way emptyTab takes the place, so the code
  // below can read `count` and `body` without checks.
  const extra = {
    tasks: extraTabs.tasks?.(args) ?? emptyTab,
    period: extraTabs.period?.(args) ?? emptyTab,
    day: extraTabs.day?.(args) ?? emptyTab,
  }
  const entries = backlinkEntries(links, found, objects)
  // These counts decide whether a tab exists, and needn't be the numbers on the buttons. For
  // links, the entries count here, while the button adds up the found hits and the property links.
  // A note with children counts at least 1, so that its tab isn't lost when the node's own count
  // is 0.
  const counts: Record<BacklinkTab, number> = {
    tasks: extra.tasks.count,
    period: extra.period.count,
    backlinks: entries.length,
    mentions: mentions.rows.length,
    children: children ? Math.max(1, children.count) : 0,
    day: extra.day.count,
  }
  const active = pickBacklinkTab(chosen, counts)
  // Without anything to show, the whole section is left out. This return has to stay below all
  // hooks, as React needs the same hooks in the same order at each render.
  if (!active || !note) return null

  // The extra tabs bring their own icon and label. Mentions get a plus sign once they reach the
  // limit, because the search may have stopped there.
  const tabs: Readonly<Record<BacklinkTab, ShownTab>> = {
    ...extra,
    backlinks: {
      icon: Link2,
      label:
        note.objectClassId === classIds.tag
          ? translate("tagWall.inlineUses", { name: note.title })
          : translate("backlinks.tabBacklinks"),
      count: (found?.count ?? 0) + links.length,
    },
    mentions: {
      icon: AtSign,
      label: translate("backlinks.tabMentions"),
      count: counts.mentions,
      hasMore: counts.mentions >= mentionLimit,
    },
    children: { icon: ListTree, label: translate("titlePath.childrenTab"), count: counts.children },
  }
  // Counted before the filter is applied, so a class that isn't ticked stays in the menu and can
  // be chosen again.
  const classCounts = countBacklinksByClass(entries)
  // Functions and not elements, so that only the body of the open tab is built, by the call at the
  // end.
  const bodies: Readonly<Record<BacklinkTab, () => ReactNode>> = {
    tasks: () => extra.tasks.body,
    period: () => extra.period.body,
    day: () => extra.day.body,
    backlinks: () => (
      <BacklinkList
        entries={entries}
        fetchSources={fetchSources}
        filter={filter}
        host={host}
        noteTitle={note.title}
        pages={linkPages}
        {...view}
      />
    ),
    mentions: () => (
      <MentionList
        {...mentions}
        soon={() => {
          // With the first link there is a tab for links, too. One goes on in this one.
          setChosen("mentions")
          // This property follows the spread and so replaces the `soon` in it, which therefore has
          // to be called from here.
          mentions.soon()
        }}
        host={host}
        targetId={objectId}
        layout={view.layout}
        pages={mentionPages}
      />
    ),
    // `children` can be null, and the check keeps PathChildren from getting such a node.
    children: () => children && <PathChildren node={children} />,
  }
  return (
    <section
      aria-label={translate("backlinks.section")}
      data-backlinks=""
      className="mt-10 text-sm"
    >
      {/* Links to this note are marked, since other links may stand beside them. */}
      <style>{`[data-backlinks] [data-wiki-link=${JSON.stringify(objectId)}] { background: var(--find-hit); border-radius: 2px; &:hover { background: var(--find-hit-strong); } }`}</style>
      <div className="mb-3 flex flex-wrap items-center gap-1">
        <div role="tablist" aria-label={translate("backlinks.section")} className="contents">
          {backlinkTabOrder
            .filter(tab => counts[tab] > 0)
            .map(tab => {
              // `hasMore` is set for mentions, and may be absent on the other tabs, which then
              // show the bare number.
              const { icon: Icon, label, count, hasMore } = tabs[tab]
              return (
                <button
                  key={tab}
                  type="button"
                  role="tab"
                  aria-selected={tab === active}
                  onClick={() => setChosen(tab)}
                  className="inline-flex h-7.5 items-center gap-1.5 rounded-md px-2.5 font-medium text-muted-foreground transition-colors hover:bg-accent aria-selected:bg-accent aria-selected:text-foreground touch:h-11"
                >
                  <Icon aria-hidden className="size-3.5" />
                  {label}
                  <span data-count={count} className="text-xs font-normal tabular-nums">
                    {formatNumber(count)}
                    {hasMore && "+"}
                  </span>
                </button>
              )
            })}
        </div>
        <div className="ms-auto flex items-center gap-0.5">
          {active === "backlinks" && classCounts.length > 1 && (
            <Menu>
              <MenuTrigger asChild>
                <IconButton
                  size="sm"
                  label={translate("backlinks.filter")}
                  data-backlink-filter=""
                  data-on={filter.size ? "" : undefined}
                  className="data-on:bg-accent data-on:text-foreground"
                >
                  <ListFilter aria-hidden className="size-3.5" />
                </IconButton>
              </MenuTrigger>
              <MenuContent align="end">
                {classCounts.map(([classId, count]) => (
                  <MenuCheckboxItem
                    key={classId}
                    checked={filter.has(classId)}
                    hint={count}
                    onSelect={event => event.preventDefault()}
                    onCheckedChange={isOn => {
                      // The set is changed as a copy. It is held as state and may be the shared
                      // `noFilter`, so adding to it directly would go unnoticed by React and could
                      // leak into other notes.
                      const next = new Set(filter)
                      if (isOn) next.add(classId)
                      else next.delete(classId)
                      setFilter(next)
                      // Another filter gives another list of groups, so the paging of the links
                      // starts over. That of the mentions is separate and stays.
                      linkPages.restart()
                    }}
                  >
                    <ClassIcon classId={classId} className={classIconColor(classId)} />
                    {classLabel(classId)}
                  </MenuCheckboxItem>
                ))}
              </MenuContent>
            </Menu>
          )}
          {active === "backlinks" && entries.length > 1 && (
            <Menu>
              <MenuTrigger asChild>
                <IconButton size="sm" label={translate("backlinks.sort")} data-backlink-sort="">
                  <ArrowUpDown aria-hidden className="size-3.5" />
                </IconButton>
              </MenuTrigger>
              <MenuContent align="end">
                <MenuRadioGroup
                  value={view.sort}
                  onValueChange={sort => setBacklinksView({ sort: sort as BacklinkSort })}
                >
                  {(Object.keys(sortLabels) as BacklinkSort[]).map(sort => (
                    <MenuRadioItem key={sort} value={sort}>
                      {translate(sortLabels[sort])}
                    </MenuRadioItem>
                  ))}
                </MenuRadioGroup>
              </MenuContent>
            </Menu>
          )}
          {(active === "backlinks" || active === "mentions") && (
            <SegmentedControl
              label={translate("backlinks.layout")}
              value={view.layout}
              onChange={layout => setBacklinksView({ layout })}
              segmentClassName="px-1.5!"
              options={[
                {
                  value: "cards",
                  ariaLabel: translate("backlinks.layoutCards"),
                  title: translate("backlinks.layoutCards"),
                  label: <LayoutGrid aria-hidden className="size-3.5" />,
                },
                {
                  value: "list",
                  ariaLabel: translate("backlinks.layoutList"),
                  title: translate("backlinks.layoutList"),
                  label: <ListIcon aria-hidden className="size-3.5" />,
                },
              ]}
            />
          )}
        </div>
      </div>
      {bodies[active]()}
    </section>
  )
}
