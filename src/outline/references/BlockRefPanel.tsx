/** Who refers to a block, right under its row. */
import { X } from "lucide-react"
import { useEffect, useState } from "react"
import { dataStore } from "#data/store/dataStore.ts"
import { translate } from "#model/i18n/translate.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { groupBy } from "#shared/lib/groupBy.ts"
import { type BlockHit, groupHits } from "#shared/objectDisplay/groupHits.ts"
import { BacklinkHit, BacklinkSource } from "./BacklinkHit.tsx"
import { keepEditedHits } from "./keepEditedHits.ts"

interface BlockRefPanelProps {
  readonly id: string
  /** The pane of the row. */
  readonly host: string
  /** As the row tells it, until the answer is there. */
  readonly count: number
  readonly onClose: () => void
}

const settleMs = 150
const shownGroups = 10

const blockRefPaneKey = (host: string, blockId: string, hitId: string): string =>
  `blockref:${host}:${blockId}:${hitId}`

/** The references to this block, among all that stand in the panel. Where it is from is known here. */
const markOf = (id: string): string => {
  const reference = `[data-block-ref-panel] [data-block-ref="${CSS.escape(id)}"]`
  return `${reference} { background: var(--find-hit); border-bottom: 0 } ${reference}::after { display: none }`
}

export const BlockRefPanel = ({ id, host, count, onClose }: BlockRefPanelProps) => {
  const objects = useOutlineStore(state => state.objects)
  const dataVersion = useOutlineStore(state => state.dataVersion)
  const [hits, setHits] = useState<readonly BlockHit[] | null>(null)
  const [isAll, setAll] = useState(false)
  useEffect(() => {
    let isWanted = true
    const timer = setTimeout(async () => {
      // After a failure the panel stays as it is until the next change.
      const answer = await dataStore.blockBacklinks({ blockId: id }).catch(() => null)
      if (!isWanted || !answer) return
      const next = groupHits(answer.rows)
      setHits(before =>
        keepEditedHits(next, before ?? [], ({ block }) => blockRefPaneKey(host, id, block.id)),
      )
    }, settleMs)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [id, host, dataVersion])
  const groups = [...groupBy(hits ?? [], ({ objectId }) => objectId)]
  const total = hits?.length || count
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
      {!hits && <p className="text-muted-foreground">{translate("refs.blockRefsLoading")}</p>}
      {hits?.length === 0 && (
        <p className="text-muted-foreground">{translate("refs.blockRefsNone")}</p>
      )}
      <div className="grid grid-cols-1 gap-2">
        {groups.slice(0, isAll ? undefined : shownGroups).map(([source, items]) => {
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
                count={items.length}
                places={translate("refs.places", { v0: items.length })}
              />
              {items.map((hit, index) => (
                <BacklinkHit
                  key={hit.block.id}
                  hit={hit}
                  first={index === 0}
                  pane={blockRefPaneKey(host, id, hit.block.id)}
                  labels={{
                    expand: translate("refs.expand"),
                    collapse: translate("refs.collapse"),
                  }}
                />
              ))}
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
