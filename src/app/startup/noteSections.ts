/**
 * Sections of a note's page beside its text. They are loaded together, since every note needs most
 * of them.
 */
export { BacklinksSection as backlinks } from "#collections/backlinks/BacklinksSection.tsx"
export { DatabaseObjectView as databaseView } from "#collections/database/DatabaseObjectView.tsx"
export { DatabaseSourceEditor as databaseSource } from "#collections/embeds/DatabaseSourceEditor.tsx"
export { TaggedObjectsSection as taggedObjects } from "#collections/tags/TaggedObjectsSection.tsx"
export { TrashBanner as trashBanner } from "#collections/trash/TrashBanner.tsx"
export { MergeCandidateBanner as mergeCandidate } from "#objects/merge/MergeCandidateBanner.tsx"
export { TemplateBanner as templateBanner } from "#objects/templates/TemplateBanner.tsx"
export { TemplateHint as templateHint } from "#objects/templates/TemplateHint.tsx"
export { TaskBlockRow, TaskConflictCard, TaskMarker } from "#tasks/blocks/TaskBlockRow.tsx"
export { DayTasks as dayTasks } from "#tasks/day/DayTasks.tsx"
export { WenguHost as wengu } from "#tasks/review/WenguCard.tsx"
export { ReviewCard } from "#tasks/review/WenguHeatmap.tsx"
export { TaskCheckbox as taskCheckbox } from "#tasks/rows/TaskRow.tsx"
