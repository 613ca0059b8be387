/** The list of references to a block, directly below its row. */
import { X } from "lucide-react"
import { useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { groupBy } from "#shared/lib/groupBy.ts"
import type { BlockHit } from "#shared/objectDisplay/ClampedHit.tsx"
import { AbsentHits, BacklinkHit, BacklinkSource } from "./BacklinkHit.tsx"
import { useLinkingBlocks } from "./useLinkingBlocks.ts"

interface BlockRefPanelProps {
  readonly id: string
  /** The pane in which the row is. */
  readonly host: string
  /** The number from the row, shown until the list is loaded. */
  readonly count: number
  readonly onClose: () => void
}

/**
 * Counts source notes, not references: with 12 groups, 10 are drawn and the button for the rest
 * appears, however many hits each group holds.
 */
const shownGroups = 10

/** Highlights the references to this block in the panel. */
const markOf = (id: string): string => {
  // The id goes into a quoted attribute value, so it is escaped; a quote or backslash in it would
  // otherwise break the selector.
  const reference = `[data-block-ref-panel] [data-block-ref="${CSS.escape(id)}"]`
  return `${reference} { background: var(--find-hit); border-bottom: 0 } ${reference}::after { display: none }`
}

/**
 * The hook delivers hits and absent notes, which are merged into one group per entry, counted for
 * the header, then cut to the first groups until the button is pressed. Nothing here turns `isAll`
 * off again, so the full list stays until the panel is unmounted.
 */
export const BlockRefPanel = ({ id, host, count, onClose }: BlockRefPanelProps) => {
  const objects = useOutlineStore(state => state.objects)
  const [isAll, setAll] = useState(false)
  // The hook and the rows below both append the hit's block id to this prefix. The two must agree,
  // since the hook compares the result with the edited pane to keep a hit that is being written
  // in. With `host` in it, panels for the same block in two panes get different keys.
  const panes = `blockref:${host}:${id}:`
  // A new target object on each render is harmless: the hook's effect depends on its JSON text,
  // not its identity.
  const { found, fetchSources } = useLinkingBlocks({ blockId: id }, panes)
  // Notes without text on this device come last, with no hits and their number as third element.
  // Groups with hits lack that element, hence the defaults of 0 below.
  const groups = [
    ...groupBy(found?.hits ?? [], ({ objectId }) => objectId),
    ...(found?.absent ?? []).map(({ id, n }): [string, BlockHit[], number] => [id, [], n]),
  ]
  // Groups with 2 and 1 hits and an absent note with 4 give 7.
  const listed = groups.reduce((sum, [, items, absent = 0]) => sum + items.length + absent, 0)
  // Before the first answer there are no groups, so the sum is 0 and the row's number is used.
  const total = listed || count
  return (
    <section
      data-block-ref-panel={id}
      className="my-1.5 ms-10 rounded-lg bg-muted/60 px-3.5 py-2.5 text-sm"
    >
      <style>{markOf(id)}</style>
      <header className="mb-1 flex items-center text-xs text-muted-foreground">
        {translate("refs.blockRefsTitle", { count: total })}
        <IconButton
          size="sm"
          label={translate("refs.collapse")}
          data-block-ref-close=""
          className="ms-auto"
          onClick={onClose}
        >
          <X aria-hidden className="size-3.5" />
        </IconButton>
      </header>
      {!found && <p className="text-muted-foreground">{translate("refs.blockRefsLoading")}</p>}
      {found && groups.length === 0 && (
        <p className="text-muted-foreground">{translate("refs.blockRefsNone")}</p>
      )}
      <div className="grid grid-cols-1 gap-2">
        {groups.slice(0, isAll ? undefined : shownGroups).map(([source, items, absent = 0]) => {
          const object = objects.get(source)
          return (
            <article
              key={source}
              data-backlink-source={source}
              className="min-w-0 rounded-md bg-background px-3 py-2"
            >
              <BacklinkSource
                source={source}
                classId={object?.objectClassId ?? ""}
                title={object?.title ?? ""}
                count={items.length + absent}
                places={translate("refs.places", { v0: items.length + absent })}
              />
              {items.map((hit, index) => (
                <BacklinkHit
                  key={hit.block.id}
                  hit={hit}
                  first={index === 0}
                  pane={panes + hit.block.id}
                  labels={{
                    expand: translate("refs.expand"),
                    collapse: translate("refs.collapse"),
                  }}
                />
              ))}
              {absent > 0 && <AbsentHits source={source} fetchSources={fetchSources} />}
            </article>
          )
        })}
      </div>
      {!isAll && groups.length > shownGroups && (
        <Button look="quiet" size="sm" className="mt-1" onClick={() => setAll(true)}>
          {translate("refs.showAll", { v0: total })}
        </Button>
      )}
    </section>
  )
}
