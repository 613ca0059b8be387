import { BookMarked, type LucideIcon, NotebookPen, Zap } from "lucide-react"
import type { ObjectPart } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"

/** The names of the further parts are words of the method, the same in every language. */
export const partLabel = (part: ObjectPart): string =>
  part === "notes" ? translate("partTabs.notes") : part

export const partIcons: Readonly<Record<ObjectPart, LucideIcon>> = {
  notes: NotebookPen,
  agency: Zap,
  reference: BookMarked,
}
