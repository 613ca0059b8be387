/*
 * Hands a note to the shared chips and resolves the tags' ids through the store, so that titles
 * follow changes there.
 */
import { embedCardColumns } from "#model/kinds/embedDisplay.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { CardChips } from "#shared/objectDisplay/LinkedObjects.tsx"

/** The labels and tags of an embedded note. */
export const EmbedChips = ({ object }: { readonly object: ObjectRecord }) => {
  const objects = useOutlineStore(state => state.objects)
  return (
    <CardChips
      object={object}
      columns={embedCardColumns(object.objectClassId)}
      titleOf={id => objects.get(id)?.title ?? id}
      liveTag={id => {
        // A tag that the store doesn't know counts as not live, and its id stands in for its
        // title.
        const tag = objects.get(id)
        return tag !== undefined && isLive(tag)
      }}
    />
  )
}
