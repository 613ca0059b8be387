import { settingsDialogStore } from "#core/navigation/dialogs/dialogStores.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { useClassDefinition } from "#objects/classEditor/PropertySettingsPopover.tsx"
import { ClassSettings } from "#objects/types/ClassSettings.tsx"
import { ObjectTypesList } from "#objects/types/ObjectTypesList.tsx"
import { LayoutDefaultSetting } from "./LayoutDefaultSetting.tsx"

/** One type, or the list of all when none is chosen or it is gone. */
export const TypesSection = () => {
  const def = useClassDefinition(useStateStore(settingsDialogStore, state => state.classId) ?? "")
  return def ? (
    <ClassSettings def={def} LayoutDefaultSetting={LayoutDefaultSetting} />
  ) : (
    <ObjectTypesList />
  )
}
