/*
 * Fills the tables from which pages, outline rows and menus take their optional parts, mostly with
 * components whose code comes through dynamic imports. `fillSlotRegistries` walks one list of
 * functions, and each hands its entries to a register function of another module. Parts made with
 * `section` share the module `noteSections.ts` and get the result of `firstDownload()` as their
 * `after` option; the other lazy parts import modules of their own. `loadSections` lets a caller
 * bring in the shared module ahead of drawing.
 */
import { createElement, type FunctionComponent, type ReactNode } from "react"
import { registerBacklinkTabs } from "#collections/backlinks/backlinkTabs.ts"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { registerFileImporters } from "#data/assets/importFiles.ts"
import { registerReferencePreview } from "#editor/view/InlineContentView.tsx"
import { classIds } from "#model/objects/builtinClasses.ts"
import { isTaskLinkBlock } from "#model/tasks/taskModel.ts"
import { openConversion } from "#objects/convert/conversionRequest.ts"
import { convertSelectionToTasks } from "#objects/convert/convertToTasks.ts"
import { registerPageSlots } from "#objects/page/PageSlots.tsx"
import { registerTaskPropertyEditors } from "#objects/properties/propertyKindViews.tsx"
import { saveBlockTemplate } from "#objects/templates/blockTemplateDraft.ts"
import { plainLayout, type RowContext } from "#outline/kinds/rowKind.ts"
import { registerKindWidgets } from "#outline/kinds/rowKinds.tsx"
import {
  registerBlockActions,
  registerEmbedRenderers,
  registerEnterHandlers,
} from "#outline/state/blockRegistries.ts"
import { pause } from "#shared/lib/pause.ts"
import { dayActivityTab, PeriodTasksTab, relatedTasksTab } from "#tasks/activity/activityTabs.tsx"
import { enterTaskBlock, toggleTaskBlocks } from "#tasks/blocks/taskBlocks.ts"
import { JournalTimeNav } from "#tasks/journal/JournalTimeNav.tsx"
import { useTaskLog } from "#tasks/taskLog.ts"
import { firstDownload, firstNoteDrawn } from "./firstLines.ts"

/** For parts of the first note that can wait until the user is able to write. */
const section = <Props>(
  loader: () => Promise<FunctionComponent<Props>>,
  fallback?: (props: Props) => ReactNode,
) => lazyComponentKeepLoaded(loader, fallback, { after: firstDownload() })

/**
 * Repeated imports of one path give the same module, so all sections share a single download.
 */
const sections = () => import("./noteSections.ts")

/** Resolves when all sections can be drawn without waiting. */
export const loadSections = async (): Promise<void> => {
  await sections()
  await pause(0)
}

/**
 * `section` calls `firstDownload()` at once, so that happens when the slots are filled and not
 * when this module is imported. `timeNav` is a static import and has no loading state.
 */
const fillPageSlots = () =>
  registerPageSlots({
    timeNav: JournalTimeNav,
    dayTasks: section(async () => (await sections()).dayTasks),
    wengu: section(async () => (await sections()).wengu),
    trashBanner: section(async () => (await sections()).trashBanner),
    templateBanner: section(async () => (await sections()).templateBanner),
    templateHint: section(async () => (await sections()).templateHint),
    mergeCandidate: section(async () => (await sections()).mergeCandidate),
    taggedObjects: section(async () => (await sections()).taggedObjects),
    databaseSource: section(async () => (await sections()).databaseSource),
    backlinks: section(async () => {
      // Holds back even the request for the shared module. If another section has already loaded
      // it, the import below resolves without a second download.
      await firstNoteDrawn()
      return (await sections()).backlinks
    }),
    databaseView: section(async () => (await sections()).databaseView),
    taskCheckbox: section(async () => (await sections()).taskCheckbox),
  })

const TaskLogRow = lazyComponentKeepLoaded(
  async () => (await import("#tasks/rows/TaskRow.tsx")).TaskLogRow,
)

/**
 * The hook `useTaskLog` is handed over uncalled, because React allows hooks to be called only
 * while a component draws.
 */
const fillBacklinkTabs = () =>
  registerBacklinkTabs({
    tasks: relatedTasksTab,
    period: PeriodTasksTab,
    day: dayActivityTab({ useLog: useTaskLog, DoneRow: TaskLogRow }),
  })

/**
 * The three components are created once per call and outside the callbacks below. Created inside
 * them, each drawing would have a new component type, and React would remount the row and lose its
 * state.
 */
const fillTaskBlocks = () => {
  const Marker = section<RowContext>(async () => (await sections()).TaskMarker)
  const Conflict = section<RowContext>(async () => (await sections()).TaskConflictCard)
  // Until the code is there, an empty box of the row's height takes its place, so the rows below
  // don't jump.
  const Row = section<RowContext>(
    async () => (await sections()).TaskBlockRow,
    ({ height }) => createElement("div", { style: { height } }),
  )
  registerKindWidgets({
    task: {
      // The whole row context becomes the props of the component.
      marker: row => createElement(Marker, row),
      widget: { owns: isTaskLinkBlock, body: row => createElement(Row, row) },
      below: row => createElement(Conflict, row),
    },
  })
  registerEnterHandlers({
    task: { acceptsEnter: isTaskLinkBlock, enter: enterTaskBlock, toggle: toggleTaskBlocks },
  })
}

const QueryBlock = lazyComponentKeepLoaded(
  async () => (await import("#collections/embeds/QueryBlock.tsx")).QueryBlock,
)

/**
 * `plainLayout` is spread first so that `marker` and `height` replace its values. In the opposite
 * order the plain ones would win.
 */
const fillQueryBlocks = () =>
  registerKindWidgets({
    query: {
      layout: { ...plainLayout, marker: "h-14 touch:h-17", height: 36 },
      widget: {
        // Every block of this kind gets the widget, whereas for tasks `isTaskLinkBlock` decides
        // block by block.
        owns: () => true,
        body: ({ id, block }) => createElement(QueryBlock, { id, props: block.props }),
      },
    },
  })

/**
 * The fallback span carries the same `markerClass`, which keeps the marker's place while its code
 * loads.
 */
const GuideStepMarker = lazyComponentKeepLoaded<RowContext>(
  async () => (await import("#guides/GuideStepMarker.tsx")).GuideStepMarker,
  ({ markerClass }) => createElement("span", { className: markerClass }),
)

const DatabaseEmbed = lazyComponentKeepLoaded(
  async () => (await import("#collections/embeds/DatabaseEmbed.tsx")).DatabaseEmbed,
)

/**
 * This and the next two wrappers read different exports of one module, so the first to load also
 * brings the code for the others.
 */
const TaskDateField = lazyComponentKeepLoaded(
  async () => (await import("#tasks/dates/TaskDateFields.tsx")).TaskDateField,
)
const TaskRepeatField = lazyComponentKeepLoaded(
  async () => (await import("#tasks/dates/TaskDateFields.tsx")).TaskRepeatField,
)
const TaskCompletedValue = lazyComponentKeepLoaded(
  async () => (await import("#tasks/dates/TaskDateFields.tsx")).TaskCompletedValue,
)

/**
 * Shows the caption as plain text until the thumbnail can be drawn.
 */
const ImageThumbnail = lazyComponentKeepLoaded(
  async () => (await import("#outline/kinds/image/ImageThumbnail.tsx")).ImageThumbnail,
  ({ caption }) => caption,
)

const DiagramItems = lazyComponentKeepLoaded(
  async () => (await import("#outline/kinds/diagram/DiagramMenuItems.tsx")).DiagramMenuItems,
)

const fillTaskPropertyEditors = () =>
  registerTaskPropertyEditors({
    taskDate: TaskDateField,
    taskRepeat: TaskRepeatField,
    taskCompleted: TaskCompletedValue,
  })

/**
 * The page of a note, its outline and menus don't know about tasks, queries or drawings, which
 * register their parts here. Each table is filled once before the application is drawn. If it stays
 * empty, nothing is added.
 */
const registrations: readonly (() => void)[] = [
  fillPageSlots,
  fillBacklinkTabs,
  fillTaskPropertyEditors,
  fillTaskBlocks,
  fillQueryBlocks,
  () => registerKindWidgets({ guideStep: { marker: row => createElement(GuideStepMarker, row) } }),
  () => registerEmbedRenderers({ [classIds.database]: DatabaseEmbed }),
  () =>
    registerBlockActions({
      saveBlockTemplate,
      convertToObject: openConversion,
      convertToTask: convertSelectionToTasks,
      DiagramItems,
    }),
  () =>
    registerFileImporters({
      // The converter is downloaded only when this importer is called. A failed download rejects
      // the same promise as a failed conversion.
      excalidraw: async file =>
        (await import("#outline/kinds/diagram/diagramFromFile.ts")).diagramFromFile(file),
    }),
  () => registerReferencePreview(ImageThumbnail),
]

export const fillSlotRegistries = (): void => {
  // Runs in list order without waiting. An error in one function keeps the later ones from
  // registering, since nothing catches it here.
  for (const register of registrations) register()
}
