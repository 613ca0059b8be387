/** Blocks that name the note, each with a button that makes the name a link. */
import { useState } from "react"
import type { HitsInContext, ServerHit } from "#data/api/readEndpoints.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { normalizePart } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { OutlinePane } from "#outline/pane/OutlinePane.tsx"
import { BacklinkSource, HitPath, hitSeparator } from "#outline/references/BacklinkHit.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { groupBy } from "#shared/lib/groupBy.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { ClampedHit } from "#shared/objectDisplay/ClampedHit.tsx"
import { groupHitRowsByObject, type HitRow } from "#shared/objectDisplay/groupHits.ts"
import { useHitHighlight } from "../hits/hitHighlight.ts"
import { hitsPerGroup, MoreSources } from "./BacklinkList.tsx"
import type { BacklinksViewPrefs } from "./backlinksView.ts"
import type { GroupPages } from "./groupPages.ts"
import { linkMentionRows, mentionedName, mentionPane } from "./unlinkedMentions.ts"

interface MentionListProps extends HitsInContext, Pick<BacklinksViewPrefs, "layout"> {
  readonly host: string
  readonly targetId: string
  /** The list is to be read again shortly. */
  readonly soon: () => void
  readonly pages: GroupPages
}

export const MentionList = ({
  rows,
  ancestors,
  host,
  targetId,
  soon,
  pages,
  layout,
}: MentionListProps) => {
  const [list, setList] = useState<HTMLElement | null>(null)
  const names = [...new Set(rows.map(mentionedName))]
  useHitHighlight(
    list,
    names,
    "[data-mention-hit] [data-block-text], [data-unlinked-mention] [data-hit-name]",
    "mention-hit",
  )
  const groups = [...groupBy(rows, row => row.object_id)]
  const outer = groupHitRowsByObject(rows, ancestors)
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
              labels={{
                expand: translate("backlinks.expandHit"),
                collapse: translate("backlinks.collapseHit"),
              }}
            >
              <OutlinePane
                nested
                pane={mentionPane(host, row.id)}
                objectId={row.object_id}
                part={part}
                scope={row.id}
              />
            </ClampedHit>
          </div>
          <Button size="sm" look="quiet" onClick={() => link([row])}>
            {translate("backlinks.link")}
          </Button>
        </div>
      </div>
    )
  }
  return (
    <>
      <div ref={setList} data-unlinked="" data-layout={layout} className="backlink-list">
        {groups.slice(0, pages.count).map(([objectId, mentions]) => {
          const [first] = mentions as [ServerHit]
          const shown = outer.get(objectId) ?? []
          const isCut = shown.length > hitsPerGroup && !pages.expanded.has(objectId)
          return (
            <article
              key={objectId}
              data-mention-source={objectId}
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
      <MoreSources left={groups.length - pages.count} onMore={pages.more} />
    </>
  )
}
