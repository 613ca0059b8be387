/** Parts of the frame whose code is loaded after the frame itself. */
import type { ComponentType } from "react"
import { closeSearchDialog, searchDialogStore } from "#collections/search/searchDialogStore.ts"
import {
  historyDialogStore,
  mergePickerStore,
  objectMergeStore,
  settingsDialogStore,
  templateSwitch,
  themeEditor,
} from "#core/navigation/dialogs/dialogStores.ts"
import {
  lazyComponent,
  lazyComponentKeepLoaded,
  lazyInBackground,
  lazyWhenOpened,
} from "#core/navigation/dialogs/lazyComponents.tsx"
import { handOffStore } from "#core/navigation/links/linkSharing.ts"
import type { PanelTool } from "#core/navigation/tabs/panel.ts"
import type { Side } from "#core/navigation/tabs/tabList.ts"
import { themeStore } from "#core/navigation/theme/themeStore.ts"
import { mediaInsertStore } from "#data/assets/importFiles.ts"
import { DatePickPopup } from "#editor/menus/DatePickPopup.tsx"
import { NewPagePopupHost } from "#editor/menus/NewPagePopup.tsx"
import { SuggestPopup } from "#editor/menus/SuggestPopup.tsx"
import { guideModalStore } from "#guides/guidesStore.ts"
import { whenNotesRead } from "#model/store/outlineStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { conversionStore } from "#objects/convert/conversionRequest.ts"
import { ratingStore } from "#objects/rating/ratedObject.ts"
import { blockTemplateDraftStore } from "#objects/templates/blockTemplateDraft.ts"
import { DropLine } from "#outline/drag/blockDrag.tsx"
import { findStore } from "#outline/find/findState.ts"
import { MediaDialogs } from "#outline/media/dialogs/MediaDialogs.tsx"
import { blockMenuStore } from "#outline/menu/menuContext.ts"
import { diagramEditorTarget } from "#outline/state/diagramTarget.ts"
import { printDialogStore } from "#print/printDialogStore.ts"
import { matrixThemeId } from "#settings/matrix/matrixPrefs.ts"
import { LoadingView } from "#shared/controls/Placeholders.tsx"
import { quickAddStore } from "#tasks/quickAdd/quickAddStore.ts"
import { paletteCommands } from "../commands/palette.ts"
import { firstDownload, firstNoteDrawn } from "../startup/firstLines.ts"
import { isSignInPage } from "../startup/signInPage.ts"

/** Covers the page after the note was opened in the desktop application. */
const AppHandoffOverlay = lazyWhenOpened(
  async () => (await import("../gates/AppHandoffScreen.tsx")).AppHandoffScreen,
  () => useStateStore(handOffStore, ({ handedOff }) => handedOff !== null),
)

/** A view in the panel. `objectId` is the object that it is about. */
type PanelToolView = ComponentType<{
  readonly objectId: string
  /** The note in the main area. In the graph the user may have moved on to another one. */
  readonly mainId: string | null
}>

/**
 * The loader picks the named export, because `import()` resolves to the whole module and not to
 * the component. A static import of it in the frame would pull its code back into the first
 * download. Unlike with `lazyWhenOpened`, no open condition is passed.
 */
const EditorTools = lazyInBackground(
  async () => (await import("#editor/EditorTools.tsx")).EditorTools,
)

const PeekLayer = lazyInBackground(
  async () => (await import("#outline/peek/PeekLayer.tsx")).PeekLayer,
)

/**
 * The second argument calls a hook, so it may only run while rendering and in the same order each
 * time. Its selector narrows the store to a boolean: a target gives true, null gives false.
 */
const DatabaseTargetHost = lazyWhenOpened(
  async () => (await import("#collections/database/CreateDatabaseDialog.tsx")).DatabaseTargetHost,
  () => useStateStore(mediaInsertStore, ({ databaseTarget }) => databaseTarget !== null),
  { typed: true },
)

/**
 * The store is imported statically and the dialog dynamically, so the dialog can be asked for
 * before its code has arrived. Keep the store out of the dialog's module, or importing it here
 * would load the dialog as well.
 */
const SearchDialog = lazyWhenOpened(
  async () => (await import("#collections/search/SearchDialog.tsx")).SearchDialog,
  () => useStateStore(searchDialogStore, ({ open }) => open),
  { typed: true, close: closeSearchDialog },
)

/**
 * Components in `overlays` are rendered from a plain list of `ComponentType` and get no props of
 * their own, so this wrapper hands the commands to the dialog.
 */
const Palette = () => <SearchDialog appCommands={paletteCommands} />

const BlockMenu = lazyWhenOpened(
  async () => (await import("#outline/menu/BlockMenu.tsx")).BlockMenu,
  () => useStateStore(blockMenuStore, ({ id }) => id !== null),
)

/**
 * Exported instead of listed in `overlays`, so it has to be mounted by whoever imports it.
 */
export const SettingsDialogHost = lazyWhenOpened(
  async () => (await import("#settings/dialog/SettingsDialog.tsx")).SettingsDialog,
  () => useStateStore(settingsDialogStore, ({ open }) => open),
)

/**
 * Shares `mediaInsertStore` with DatabaseTargetHost, but tests another field. A state with
 * `templateTarget` set and `databaseTarget` null opens this dialog and not the other one.
 */
const TemplateInsertDialog = lazyWhenOpened(
  async () => (await import("#objects/templates/TemplateInsertDialog.tsx")).TemplateInsertDialog,
  () => useStateStore(mediaInsertStore, ({ templateTarget }) => templateTarget !== null),
  { typed: true },
)

const SaveBlockTemplateDialog = lazyWhenOpened(
  async () =>
    (await import("#objects/templates/SaveBlockTemplateDialog.tsx")).SaveBlockTemplateDialog,
  () => useStateStore(blockTemplateDraftStore, ({ draft }) => draft !== null),
  { typed: true },
)

/**
 * The object's id doubles as the open flag. Only null means closed; even an empty string would
 * count as open, so closing has to set null.
 */
const TemplateSwitchDialog = lazyWhenOpened(
  async () => (await import("#objects/templates/TemplateSwitchDialog.tsx")).TemplateSwitchDialog,
  () => useStateStore(templateSwitch.store, ({ objectId }) => objectId !== null),
)

const MergePicker = lazyWhenOpened(
  async () => (await import("#objects/merge/MergePicker.tsx")).MergePicker,
  () => useStateStore(mergePickerStore, ({ objectId }) => objectId !== null),
  { typed: true },
)

/**
 * Belongs to `overlaysAbove`, while MergePicker is in `overlays`. Moved there, this dialog would
 * become inert during the merge, just when it has to stay usable.
 */
const ObjectMergeDialog = lazyWhenOpened(
  async () => (await import("#objects/merge/ObjectMergeDialog.tsx")).ObjectMergeDialog,
  () => useStateStore(objectMergeStore, ({ sourceId }) => sourceId !== null),
)

/**
 * Either field keeps the dialog open. With `request` back to null and `error` set, the condition
 * is still true, so a failure stays visible after its request is gone. It closes only when both
 * are null.
 */
const BlockConversionDialog = lazyWhenOpened(
  async () => (await import("#objects/convert/BlockConversionDialog.tsx")).BlockConversionDialog,
  () => useStateStore(conversionStore, ({ request, error }) => request !== null || error !== null),
)

const RatingDialog = lazyWhenOpened(
  async () => (await import("#objects/rating/RatingDialog.tsx")).RatingDialog,
  () => useStateStore(ratingStore, ({ objectId }) => objectId !== null),
  { typed: true },
)

const LoadedFindBar = lazyComponentKeepLoaded(
  async () => (await import("#outline/find/FindBar.tsx")).FindBar,
  null,
  { typed: true },
)

/**
 * The store names a single side, so of two bars with different sides at most one is shown. Closing
 * returns null, which unmounts the loaded bar and drops its local state; whatever has to outlast
 * that belongs in `findStore`. The placeholder is null too, so nothing takes up space while the
 * code loads.
 */
export const FindBar = ({ side }: { readonly side: Side }) => {
  const isOpen = useStateStore(findStore, find => find.open && find.side === side)
  return isOpen ? <LoadedFindBar side={side} /> : null
}

const HistoryDialogHost = lazyWhenOpened(
  async () => (await import("#history/HistoryDialog.tsx")).HistoryDialog,
  () => useStateStore(historyDialogStore, ({ objectId }) => objectId !== null),
)

const PrintDialogMount = lazyWhenOpened(
  async () => (await import("#print/PrintDialog.tsx")).PrintDialog,
  () => useStateStore(printDialogStore, ({ objectId }) => objectId !== null),
)

const DiagramEditorOverlay = lazyWhenOpened(
  async () => (await import("#outline/kinds/diagram/DiagramEditor.tsx")).DiagramEditorOverlay,
  () => useStateStore(diagramEditorTarget, ({ target }) => target !== null),
)

const QuickAdd = lazyWhenOpened(
  async () => {
    // The import comes before the wait, so the code can download while the notes are still being
    // read. The loader resolves only after both, so the form can't appear earlier even if the
    // store already says open. This inner `QuickAdd` shadows the outer constant, which is the lazy
    // wrapper and must not be returned here.
    const { QuickAdd } = await import("#tasks/quickAdd/QuickAdd.tsx")
    // Its tasks can only be added to notes that are there.
    await whenNotesRead()
    return QuickAdd
  },
  () => useStateStore(quickAddStore, ({ open }) => open),
  { typed: true },
)

const ThemeEditorHost = lazyWhenOpened(
  async () => (await import("#settings/themes/ThemeEditor.tsx")).ThemeEditor,
  () => useStateStore(themeEditor.store, ({ themeId }) => themeId !== null),
)

/**
 * Opened by a state and not by a command: it is wanted for as long as the chosen theme is this
 * one. The id comes from the preferences module, so comparing it doesn't need the code of the
 * effects.
 */
const MatrixEffects = lazyWhenOpened(
  async () => (await import("#settings/matrix/MatrixEffects.tsx")).MatrixEffects,
  () => useStateStore(themeStore, ({ theme }) => theme === matrixThemeId),
)

const GuideModal = lazyWhenOpened(
  async () => (await import("#guides/GuideModal.tsx")).GuideModal,
  () => useStateStore(guideModalStore, ({ guide }) => guide !== null),
)

/**
 * Spreading `false` adds nothing, so away from the sign-in page the options are just `typed`,
 * without an `after` key. The choice is made once, when this module is evaluated.
 */
export const NewNoteForm = lazyComponentKeepLoaded(
  async () => (await import("#objects/newNote/NewNoteForm.tsx")).NewNoteForm,
  null,
  // On the sign-in page it is loaded at once: there is time, and the connection may break later.
  { typed: true, ...(isSignInPage && { after: Promise.resolve() }) },
)

export const HealthScore = lazyInBackground(
  async () => (await import("#health/HealthScore.tsx")).HealthScore,
)

/** The number of today's tasks in the sidebar. */
export const TodayCount = lazyInBackground(
  async () => (await import("#tasks/day/TodayCount.tsx")).TodayCount,
)

/** The card for the daily review at the top of the sidebar. */
export const ReviewCard = lazyComponentKeepLoaded(
  async () => {
    // Here the wait comes before the import, the reverse of QuickAdd: even the download is held
    // back until the first note is drawn, so that it doesn't compete with it. This call runs with
    // the loader, whereas `firstDownload()` below runs as soon as this module is evaluated.
    await firstNoteDrawn()
    return (await import("../startup/noteSections.ts")).ReviewCard
  },
  // Space as high as the card, so that nothing moves when it appears.
  <div className="h-[122px] flex-none touch:h-[133px]" />,
  { after: firstDownload() },
)

/** The offer of a new guide, above the account in the sidebar. */
export const WhatsNew = lazyComponent(
  async () => (await import("./sidebar/WhatsNewItem.tsx")).WhatsNewItem,
)

/**
 * The `Record` type demands a view for each `PanelTool`, so adding a tool without one fails the
 * type check. Each view can be given both ids, and they may differ: `objectId` is what the panel
 * is about, `mainId` the note in the main area or null. The tree and the graph are marked
 * `onDemand` and show a loading view meanwhile.
 */
export const panelTools: Readonly<Record<PanelTool, PanelToolView>> = {
  related: lazyComponent<{ readonly objectId: string; readonly mainId: string | null }>(
    async () => (await import("#collections/related/RelatedNotesPanel.tsx")).RelatedNotesPanel,
  ),
  tree: lazyComponent<{ readonly objectId: string; readonly mainId: string | null }>(
    async () => (await import("#graph/tree/TreeView.tsx")).TreeView,
    <LoadingView />,
    { onDemand: true },
  ),
  graph: lazyComponent(
    async () => (await import("#graph/view/GraphView.tsx")).LocalGraph,
    <LoadingView />,
    {
      onDemand: true,
    },
  ),
}

/** Dialogs and popups that open by themselves. These are inert while notes are being merged … */
export const overlays: readonly ComponentType[] = [
  AppHandoffOverlay,
  SuggestPopup,
  DatePickPopup,
  NewPagePopupHost,
  EditorTools,
  DropLine,
  BlockMenu,
  MediaDialogs,
  PeekLayer,
  DatabaseTargetHost,
  TemplateInsertDialog,
  SaveBlockTemplateDialog,
  TemplateSwitchDialog,
  MergePicker,
  RatingDialog,
  Palette,
  ThemeEditorHost,
  MatrixEffects,
  HistoryDialogHost,
  PrintDialogMount,
  QuickAdd,
  GuideModal,
]

/** … and these aren't. */
export const overlaysAbove: readonly ComponentType[] = [
  DiagramEditorOverlay,
  ObjectMergeDialog,
  BlockConversionDialog,
]
