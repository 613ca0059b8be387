import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { propertyLabel } from "#model/objects/classLabels.ts"
import type { PropertyBacklink } from "#model/objects/propertyLinks.ts"
import { propertyIcon } from "#objects/properties/propertyKindViews.tsx"
import {
  AbsentHits,
  BacklinkHit,
  BacklinkSource,
  hitSeparator,
} from "#outline/references/BacklinkHit.tsx"
import { Button } from "#shared/controls/Button.tsx"
import {
  type BacklinkEntry,
  type BacklinksViewPrefs,
  countBacklinks,
  type GroupPages,
  groupBacklinks,
  groupsPerPage,
} from "./backlinkEntries.ts"

interface BacklinkListProps extends BacklinksViewPrefs {
  readonly entries: readonly BacklinkEntry[]
  readonly fetchSources: (ids: readonly string[]) => void
  readonly filter: ReadonlySet<string>
  readonly host: string
  /** The note to which all entries link. */
  readonly noteTitle: string
  /**
   * How many groups are shown and which are expanded. It lives outside the list, so the caller can
   * start it over when the filter changes.
   */
  readonly pages: GroupPages
}

/**
 * A group of three is shown whole; one of four shows three and a button for all.
 */
export const hitsPerGroup = 3

/**
 * The prefix for the panes of hits: "main" gives "ref:main:", and the id of the block follows. The
 * section hands the same prefix to useLinkingBlocks, so both have to build it here.
 */
export const backlinkPanes = (host: string): string => `ref:${host}:`

interface PropertyRowProps {
  readonly link: PropertyBacklink
  readonly first: boolean
  readonly noteTitle: string
}

/** A row for a property of another note that links to the shown one. */
const PropertyBacklinkRow = ({ link: { property }, first, noteTitle }: PropertyRowProps) => {
  const Icon = propertyIcon(property)
  return (
    <p
      data-backlink-property={property.id}
      className={`${hitSeparator(first)} flex min-w-0 items-center gap-1.5 text-muted-foreground`}
    >
      <Icon aria-hidden className="size-3.5 flex-none" />
      <span className="flex-none">{propertyLabel(property)}</span>
      <mark className="truncate rounded-[2px] bg-find-hit text-foreground">{noteTitle}</mark>
    </p>
  )
}

interface MoreButtonProps {
  readonly remaining: number
  readonly onMore: () => void
}

/**
 * The button names the number of groups that come next, which is the rest if that is less than a
 * page. `remaining` can be negative: 2 groups with room for 10 give -8, and nothing is drawn.
 */
export const MoreSources = ({ remaining, onMore }: MoreButtonProps) =>
  remaining > 0 && (
    <Button look="quiet" size="sm" className="-ms-2.5 mt-2" onClick={onMore}>
      {translate("messages.moreSources", { count: Math.min(groupsPerPage, remaining) })}
    </Button>
  )

export const BacklinkList = ({
  entries,
  fetchSources,
  filter,
  host,
  noteTitle,
  pages,
  layout,
  sort,
}: BacklinkListProps) => {
  const language = useLanguage()
  const groups = groupBacklinks(entries, sort, language, filter)
  return (
    <>
      <div data-layout={layout} className="backlink-list">
        {groups.slice(0, pages.count).map(([sourceId, items]) => {
          // All items of a group share their source, so the first one supplies the class and
          // title. The cast relies on no group being empty; an empty one would throw here.
          const [{ classId, title }] = items as [BacklinkEntry]
          const count = countBacklinks(items)
          // The cut goes by the number of entries, while the heading and the button show what
          // countBacklinks returns.
          const isCut = items.length > hitsPerGroup && !pages.expanded.has(sourceId)
          return (
            <article
              key={sourceId}
              data-backlink-source={sourceId}
              data-list-card={sourceId}
              className="backlink-card"
            >
              <BacklinkSource
                source={sourceId}
                classId={classId}
                title={title}
                count={count}
                places={translate("backlinks.places", { v0: count })}
              />
              {items
                .slice(0, isCut ? hitsPerGroup : undefined)
                .map(({ hit, link, absent }, index) => {
                  // Checked before the hit and the link, so an absent entry is never drawn as
                  // either. Its key is fixed, which allows one such entry in a group.
                  if (absent)
                    return <AbsentHits key="absent" source={sourceId} fetchSources={fetchSources} />
                  // An entry with neither a hit nor a link draws nothing.
                  return hit ? (
                    <BacklinkHit
                      key={hit.block.id}
                      hit={hit}
                      first={index === 0}
                      pane={backlinkPanes(host) + hit.block.id}
                      labels={{
                        expand: translate("backlinks.expandHit"),
                        collapse: translate("backlinks.collapseHit"),
                      }}
                    />
                  ) : (
                    link && (
                      <PropertyBacklinkRow
                        key={link.property.id}
                        link={link}
                        first={index === 0}
                        noteTitle={noteTitle}
                      />
                    )
                  )
                })}
              {isCut && (
                <Button
                  look="quiet"
                  size="sm"
                  data-show-all=""
                  className="mt-1"
                  onClick={() => pages.expand(sourceId)}
                >
                  {translate("backlinks.showAll", { v0: count })}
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
