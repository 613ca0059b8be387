/*
 * Shows a banner on an object that seems to be a numbered copy of another note. The stored
 * `mergeCandidate` id is only a hint: it is checked against the current objects and titles inside
 * the store selector, so the banner disappears by itself once the hint no longer fits. From the
 * banner the other note can be opened in the panel, the merge dialog can be opened with that note
 * as the one that stays, or the hint can be cleared.
 */
import { openObjectMerge } from "#core/navigation/dialogs/dialogStores.ts"
import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { updateObjectFields } from "#data/objects/updateObject.ts"
import { translate } from "#model/i18n/translate.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { canMerge } from "#model/snapshots/mergePlan.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { Button } from "#shared/controls/Button.tsx"
import { noteBannerClass } from "#shared/controls/InlineAlert.tsx"

/** The number in a title such as "Idea (2)", which the note only has because "Idea" was taken. */
const trailingNumber = /\s*[(（]\d+[)）]\s*$/

/** The note of which the object seems to be a copy. */
const mergeCandidateOf = (
  object: ObjectRecord,
  objects: ReadonlyMap<string, ObjectRecord>,
): ObjectRecord | undefined => {
  // The property may hold any type of value, so it is used as an id only if it is a string. An id
  // without an object gives no candidate.
  const { mergeCandidate } = object.properties
  const other = typeof mergeCandidate === "string" ? objects.get(mergeCandidate) : undefined
  if (!other || !canMerge(object, other)) return undefined
  // "Idea (2)" becomes "Idea" and matches a note with that title. After a rename to "Plan" the
  // keys differ and no candidate is returned. Full-width brackets are removed as well.
  const key = titleKey(object.title.replace(trailingNumber, ""))
  // A title such as "(2)" leaves nothing once the number is removed, and an empty key must not
  // count as a match with another note without a name.
  return key !== "" && key === titleKey(other.title) ? other : undefined
}

export const MergeCandidateBanner = ({ object }: { readonly object: ObjectRecord }) => {
  // The hook has to run before the early return below, since hooks must be called in the same
  // order on every render.
  const other = useOutlineStore(({ objects }) => mergeCandidateOf(object, objects))
  if (!other || !isLive(object)) return null
  return (
    <div data-merge-candidate="" className={noteBannerClass}>
      <span className="flex-none font-medium">{translate("mergeCandidate.badge")}</span>
      <span className="me-auto">
        {translate("mergeCandidate.explain", { title: other.title })}{" "}
        <button
          type="button"
          className="font-medium underline underline-offset-4"
          onClick={() => openInPanel(other.id)}
        >
          {translate("nameConflicts.view")}
        </button>
      </span>
      <Button size="sm" look="outline" onClick={() => openObjectMerge(object.id, other.id)}>
        {translate("mergeCandidate.merge")}
      </Button>
      <Button
        size="sm"
        look="quiet"
        title={translate("mergeCandidate.dismissTip")}
        onClick={() =>
          void updateObjectFields(object.id, { properties: { mergeCandidate: undefined } })
        }
      >
        {translate("mergeCandidate.dismiss")}
      </Button>
    </div>
  )
}
