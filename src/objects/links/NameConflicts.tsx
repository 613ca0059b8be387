import { openObjectMerge } from "#core/navigation/dialogs/dialogStores.ts"
import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { translate } from "#model/i18n/translate.ts"
import { canMerge } from "#model/snapshots/mergePlan.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import type { TitleConflict } from "#model/titles/titleConflicts.ts"

interface NameConflictsProps {
  readonly conflicts: readonly TitleConflict[]
  /**
   * The object that should get the name. The user may merge it with the object that has the name.
   */
  readonly sourceId?: string
  /** Merges the other object into this one, instead of this one into the other. */
  readonly keepSelf?: boolean
}

/** Says which objects already have the name, with links that open them beside the present one. */
export const NameConflicts = ({ conflicts, sourceId, keepSelf = false }: NameConflictsProps) => {
  const { objects } = outlineStore.getState()
  const source = sourceId ? objects.get(sourceId) : undefined
  const mergeWith = (otherId: string) => {
    const other = objects.get(otherId)
    if (!source || !other || other === source) return null
    if (!canMerge(source, other)) return <span>{translate("merge.sameType")}</span>
    const [from, into] = keepSelf ? [other, source] : [source, other]
    return (
      <button
        type="button"
        className="font-medium underline underline-offset-4"
        onClick={() => openObjectMerge(from.id, into.id)}
      >
        {translate("merge.open")}
      </button>
    )
  }
  if (!conflicts.length) return null
  return (
    <div role="alert" data-name-conflicts="">
      <ul className="grid grid-cols-1 gap-0.5">
        {conflicts.map(({ kind, name, objectId, title }) => (
          <li key={`${kind}:${name}:${objectId}`} className="flex flex-wrap gap-x-2">
            {translate(`nameConflicts.${kind}`, { name, title })}
            {(kind === "title" || kind === "alias") && (
              <>
                <button
                  type="button"
                  className="font-medium underline underline-offset-4"
                  onClick={() => openInPanel(objectId)}
                >
                  {translate("nameConflicts.view")}
                </button>
                {mergeWith(objectId)}
              </>
            )}
          </li>
        ))}
      </ul>
    </div>
  )
}
