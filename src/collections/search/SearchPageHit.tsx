import type { ServerHit } from "#data/api/readEndpoints.ts"
import { InlineContentView } from "#editor/view/InlineContentView.tsx"
import { blockFromRow, blockRowFromServer } from "#exchange/rowMappers.ts"
import { normalizePart, treeKey } from "#model/blocks/block.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { OutlinePane } from "#outline/pane/OutlinePane.tsx"
import { HitPath } from "#outline/references/BacklinkHit.tsx"
import type { HitRow } from "#shared/objectDisplay/groupHits.ts"

interface SearchPageHitProps {
  readonly hit: HitRow<ServerHit>
  readonly first: boolean
}

/** A block that holds the query, as an outline that can be written in where it stands. */
export const SearchPageHit = ({ hit: { row, path }, first }: SearchPageHitProps) => {
  const { id, object_id: objectId } = row
  const part = normalizePart(row.part)
  const tree = useOutlineStore(({ trees }) => trees.get(treeKey(objectId, part)))
  if (tree && !tree.blocks.has(id)) return null
  return (
    <div
      data-search-page-block={id}
      className={first ? "" : "mt-1 border-t border-dashed border-border pt-1"}
    >
      <HitPath id={id} objectId={objectId} path={path} part={part} />
      <div data-search-hit="">
        {/* The note may take a while to come; what was found can be read at once. */}
        {!tree && (
          <p data-block-text="" className="py-0.5">
            <InlineContentView content={blockFromRow(blockRowFromServer(row)).content} />
          </p>
        )}
        <OutlinePane nested pane={`search:${id}`} objectId={objectId} part={part} scope={id} />
      </div>
    </div>
  )
}
