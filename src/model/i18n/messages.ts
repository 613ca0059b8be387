import type { Language } from "./languages.ts"
import { accountTexts } from "./texts/account.ts"
import { blocksTexts } from "./texts/blocks.ts"
import { collectionsTexts } from "./texts/collections.ts"
import { commandsTexts } from "./texts/commands.ts"
import { editorTexts } from "./texts/editor.ts"
import { exportsTexts } from "./texts/exports.ts"
import { failuresTexts } from "./texts/failures.ts"
import { frameTexts } from "./texts/frame.ts"
import { graphTexts } from "./texts/graph.ts"
import { healthCheckTexts } from "./texts/healthCheck.ts"
import { historyTexts } from "./texts/history.ts"
import { importsTexts } from "./texts/imports.ts"
import { journalTexts } from "./texts/journal.ts"
import { loadableTexts } from "./texts/loadable.ts"
import { mediaTexts } from "./texts/media.ts"
import { mergeTexts } from "./texts/merge.ts"
import { objectsTexts } from "./texts/objects.ts"
import { objectTypesTexts } from "./texts/objectTypes.ts"
import { searchTexts } from "./texts/search.ts"
import { settingsTexts } from "./texts/settings.ts"
import { syncTexts } from "./texts/sync.ts"
import { tagsTexts } from "./texts/tags.ts"
import { tasksTexts } from "./texts/tasks.ts"
import { templatesTexts } from "./texts/templates.ts"
import { trashTexts } from "./texts/trash.ts"
import { undoTexts } from "./texts/undo.ts"
import { updatesTexts } from "./texts/updates.ts"

/** Every text of the application by its key. */
export const messages = {
  ...accountTexts,
  ...blocksTexts,
  ...collectionsTexts,
  ...commandsTexts,
  ...editorTexts,
  ...exportsTexts,
  ...failuresTexts,
  ...frameTexts,
  ...graphTexts,
  ...healthCheckTexts,
  ...historyTexts,
  ...importsTexts,
  ...journalTexts,
  ...loadableTexts,
  ...mediaTexts,
  ...mergeTexts,
  ...objectTypesTexts,
  ...objectsTexts,
  ...searchTexts,
  ...settingsTexts,
  ...syncTexts,
  ...tagsTexts,
  ...tasksTexts,
  ...templatesTexts,
  ...trashTexts,
  ...undoTexts,
  ...updatesTexts,
} as const

/** A key without a text does not compile. */
export type MessageKey = keyof typeof messages

/**
 * The build of the page keeps each language in a file of its own (`scripts/textsByLanguage.ts`), and this
 * function loads it, or returns null once it is there. Everywhere else all texts are there at once.
 */
export const loadTexts = (_language: Language): Promise<void> | null => null
