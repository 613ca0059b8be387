/** Which dialogs are open, and about which object. The dialogs themselves load later. */
import type { SettingsSection } from "#exchange/settingsSectionIds.ts"
import { createStateStore, type StateStore } from "#model/store/stateStore.ts"

interface DialogTarget<Field extends string> {
  readonly store: StateStore<{ readonly [Name in Field]: string | null }>
  readonly open: (target: string) => void
  readonly close: () => void
}

/** The state of a dialog about one object. `field` names the member with the id of the object. */
export const dialogTargetStore = <Field extends string>(field: Field): DialogTarget<Field> => {
  type State = { readonly [Name in Field]: string | null }
  const stateOf = (target: string | null) => ({ [field]: target }) as State
  const store = createStateStore(stateOf(null))
  return {
    store,
    open: target => store.setState(stateOf(target)),
    close: () => store.setState(stateOf(null)),
  }
}

// Settings

interface SettingsDialogState {
  readonly open: boolean
  readonly section: SettingsSection
  /** The class that the section of note types shows. */
  readonly classId: string | null
  readonly propertyId: string | null
  /** The class is new, so its name is selected and can be typed over. */
  readonly naming: boolean
}

export const settingsDialogStore = createStateStore<SettingsDialogState>({
  open: false,
  section: "appearance",
  classId: null,
  propertyId: null,
  naming: false,
})

/** Without a section, the dialog opens at the section that was shown last. */
export const openSettingsDialog = (
  section?: SettingsSection,
  classId: string | null = null,
): void =>
  settingsDialogStore.setState({
    open: true,
    ...(section && { section }),
    ...(section === "types" && { classId, propertyId: null, naming: false }),
  })

export const closeSettingsDialog = (): void => settingsDialogStore.setState({ open: false })

export const selectSettingsSection = (section: SettingsSection): void =>
  settingsDialogStore.setState({ section })

/** Chooses what the section of note types shows. Doesn't open the dialog. */
export const focusSettingsClass = (
  classId: string | null,
  propertyId: string | null = null,
  naming = false,
): void => settingsDialogStore.setState({ section: "types", classId, propertyId, naming })

/** The user's theme that is open in the theme editor. */
export const themeEditor = dialogTargetStore("themeId")

// Earlier versions

const historyDialog = dialogTargetStore("objectId")

/** The note whose earlier versions are shown. */
export const historyDialogStore = historyDialog.store
export const openHistoryDialog = historyDialog.open
export const closeHistoryDialog = historyDialog.close

// Templates

/** The note that is to get another template. */
export const templateSwitch = dialogTargetStore("objectId")

// Merging

const mergePicker = dialogTargetStore("objectId")

/** The object that is to be merged with another one. */
export const mergePickerStore = mergePicker.store
export const openMergePicker = mergePicker.open
export const closeMergePicker = mergePicker.close

interface ObjectMergeState {
  readonly sourceId: string | null
  readonly targetId: string | null
}

export const objectMergeStore = createStateStore<ObjectMergeState>({
  sourceId: null,
  targetId: null,
})

export const openObjectMerge = (sourceId: string, targetId: string): void =>
  objectMergeStore.setState({ sourceId, targetId })

export const closeObjectMerge = (): void =>
  objectMergeStore.setState({ sourceId: null, targetId: null })
