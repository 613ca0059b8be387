/** Commands that make something new with the typed title. */
import { Plus } from "lucide-react"
import { titleConflict } from "#data/objects/byTitle.ts"
import { createMenuClasses, newObjectCandidate } from "#editor/menus/newTitleClasses.ts"
import { withoutTagSign } from "#model/find/searchTerms.ts"
import { translate } from "#model/i18n/translate.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { customClassIds } from "#model/objects/classRegistry.ts"
import { openOrCreateTitled } from "#objects/page/openAndWrite.ts"
import type { PaletteCommand } from "./paletteCommands.ts"

/**
 * `creationId` and `createdClass` both rely on this start. `moreClassesId` has a hyphen in place
 * of the colon, so `createdClass` gives null for it.
 */
const idStart = "new:"

export const creationId = (classId: string): string => idStart + classId

/** The class that the command makes an object of, or null for other commands. */
export const createdClass = (commandId: string): string | null =>
  commandId.startsWith(idStart) ? commandId.slice(idStart.length) : null

/** The command that shows the classes which are offered less often. */
export const moreClassesId = "new-more"

/**
 * The classes that stand behind the expanding command, also used by `creationCommands` once the
 * list is expanded.
 */
export const otherClasses = (title: string): readonly string[] =>
  createMenuClasses(title, customClassIds())

/**
 * Gives no commands if the query yields no candidate. The direct classes come first, then either
 * the other classes or the one command that reveals them.
 */
export const creationCommands = (
  query: string,
  isExpanded: boolean,
  onExpand: () => void,
): PaletteCommand[] => {
  const candidate = newObjectCandidate(
    withoutTagSign(query),
    title => titleConflict(title) !== undefined,
  )
  if (!candidate) return []
  const { title, direct, more } = candidate
  const create = (classId: string): PaletteCommand => ({
    id: creationId(classId),
    label: translate("objects.createNamed", { type: classLabel(classId), title }),
    keywords: [],
    icon: Plus,
    // The promise is dropped, since `run` returns nothing that the palette could wait for.
    run: () => void openOrCreateTitled(title, classId),
  })
  // `stay` keeps the palette open, as the classes this command reveals appear in the palette
  // itself.
  const expand: PaletteCommand = {
    id: moreClassesId,
    label: translate("suggestPopup.createOther"),
    keywords: [],
    icon: Plus,
    run: onExpand,
    stay: true,
  }
  const others = isExpanded ? otherClasses(title).map(create) : [expand]
  // With two direct classes and `more` set, the collapsed list has three commands. Without `more`,
  // it has just the two.
  return [...direct.map(create), ...(more ? others : [])]
}
