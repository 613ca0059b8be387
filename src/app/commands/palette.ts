/*
 * Turns the command table into rows for the search palette. Which commands appear, and in what
 * order, is settled once when the module loads; names, icons and the filter for related notes are
 * worked out at each call, from what is in view then.
 */
import { inAllLanguages, type PaletteCommand } from "#collections/search/paletteCommands.ts"
import { appCommandRows } from "#core/navigation/keys/commandTable.ts"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { relatedNotesOn } from "#core/navigation/notes/relatedNotes.ts"
import { translate } from "#model/i18n/translate.ts"
import { commands, runOrTell, subjectInView } from "./commands.ts"

const rows = appCommandRows
  .flatMap(([id, { palette, ...row }]) => (palette ? [{ ...row, id, palette }] : []))
  .sort((a, b) => a.palette.place - b.palette.place)

/** The commands for the search palette. Their names say what they would change now. */
export const paletteCommands = (): readonly PaletteCommand[] => {
  const inView = subjectInView()
  return rows
    .filter(({ feature }) => feature !== "related" || relatedNotesOn())
    .map(({ id, palette, ...row }) => {
      const { runFromPalette, isOn } = commands[id]
      const {
        label = row.label,
        whenOn,
        words,
        wordKeys = [label],
        hidesKeys,
        needsCaret,
      } = palette
      // `whenOn` is spread last, so it replaces the label or icon while the command is on. The
      // keywords still come from the plain `label`.
      const now = { label, icon: row.icon!, ...(isOn?.(inView) && whenOn) }
      return {
        id: palette.id,
        label: translate(now.label),
        keywords: [...inAllLanguages(...wordKeys), ...words],
        icon: now.icon,
        ...(!hidesKeys && row.keys.length > 0 && { keys: shortcutHint(id) }),
        needsCaret: needsCaret ?? false,
        // Asks for the subject again, since the view may have changed after the list was built.
        run: () => void runOrTell(id, subjectInView(), runFromPalette),
      }
    })
}
