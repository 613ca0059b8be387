import { openObjectMerge } from "#core/navigation/dialogs/dialogStores.ts"
import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { updateObjectFields } from "#data/objects/updateObject.ts"
import { translate } from "#model/i18n/translate.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { mergeCandidateOf } from "./mergeCandidate.ts"

export const MergeCandidateBanner = ({ object }: { readonly object: ObjectRecord }) => {
  const other = useOutlineStore(({ objects }) => mergeCandidateOf(object, objects))
  if (!other || !isLive(object)) return null
  return (
    <div
      data-merge-candidate=""
      className="my-3 flex flex-wrap items-center gap-2 rounded-lg bg-muted px-3.5 py-2.5 text-sm"
    >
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
