/*
 * Builds the data page of the settings: export, import, notes with equal titles, and permanent
 * storage. Export and import are loaded through dynamic imports. The list of duplicates is derived
 * from the outline store at render, and its links and merge buttons both close the settings before
 * they lead elsewhere.
 */
import { closeSettingsDialog, openObjectMerge } from "#core/navigation/dialogs/dialogStores.ts"
import { lazyComponent } from "#core/navigation/dialogs/lazyComponents.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { translate } from "#model/i18n/translate.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { canMerge } from "#model/snapshots/mergePlan.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { isTag } from "#model/titles/objectNames.ts"
import { duplicateTitleGroups } from "#model/titles/titleConflicts.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Setting, SettingsPageHeading } from "#shared/controls/SettingsHeadings.tsx"
import { KeepNotesSetting } from "./KeepNotesSetting.tsx"

/**
 * The loader must resolve to the component itself, so the named export is picked from the module.
 */
const ExportSetting = lazyComponent(
  async () => (await import("#exports/ExportSetting.tsx")).ExportSetting,
)

const ImportSetting = lazyComponent(
  async () => (await import("#imports/ImportSetting.tsx")).ImportSetting,
)

/** Lists notes with equal titles, since links to them are ambiguous. */
const SpaceDuplicatesSetting = () => {
  // Subscribes to the objects, so the groups are worked out again when the store holds a new
  // collection, for example after a merge.
  const objects = useOutlineStore(state => state.objects)
  const groups = duplicateTitleGroups(objects.values(), isTag)
  return (
    <Setting
      name="space-duplicates"
      title={translate("settings.spaceDuplicates")}
      hint={translate(
        groups.length ? "settings.spaceDuplicatesHint" : "settings.spaceDuplicatesNone",
      )}
    >
      {groups.length > 0 && (
        <ul className="max-h-72 max-w-140 overflow-y-auto rounded-lg bg-meta py-1 shadow-selected">
          {groups.map(group => {
            // Each group needs at least two notes, as the assertions below rely on both. All of
            // them are listed, but the button concerns the first two: with A, B and C it passes B
            // and then A, and C is left out. canMerge gets the same order as openObjectMerge, so
            // the check applies to the merge that is offered.
            const [first, second] = group
            return (
              <li key={first!.id} className="flex items-center gap-3 px-3.5 py-2">
                <div className="grid min-w-0 flex-1 gap-0.5">
                  {group.map(({ id, title, objectClassId }) => (
                    <span key={id} className="flex min-w-0 gap-2">
                      <ObjectLink
                        objectId={id}
                        onClickCapture={closeSettingsDialog}
                        className="min-w-0 truncate whitespace-pre underline-offset-4 hover:underline"
                      >
                        {title}
                      </ObjectLink>
                      <span className="flex-none text-muted-foreground">
                        {classLabel(objectClassId)}
                      </span>
                    </span>
                  ))}
                </div>
                {canMerge(second!, first!) && (
                  <Button
                    size="sm"
                    data-merge-group=""
                    onClick={() => {
                      // The settings close first, so that they aren't open together with the
                      // merge.
                      closeSettingsDialog()
                      openObjectMerge(second!.id, first!.id)
                    }}
                  >
                    {translate("merge.open")}
                  </Button>
                )}
              </li>
            )
          })}
        </ul>
      )}
    </Setting>
  )
}

/**
 * The order here is the order on the page. KeepNotesSetting comes last and may render nothing.
 */
export const DataSection = () => (
  <>
    <SettingsPageHeading>{translate("settings.data")}</SettingsPageHeading>
    <ExportSetting />
    <ImportSetting />
    <SpaceDuplicatesSetting />
    <KeepNotesSetting />
  </>
)
