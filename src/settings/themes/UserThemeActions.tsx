/*
 * Shows the buttons for making, importing, editing, exporting and deleting the user's themes. The
 * list in the userThemes store decides whether the shown theme is the user's own, and only then do
 * the buttons that need its record appear. A new copy goes straight on to the editor, while an
 * import runs through a hidden file input.
 */
import { useRef } from "react"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { userThemeId } from "#shared/lib/theme/themes.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import {
  createThemeFromCurrent,
  deleteUserTheme,
  exportThemeFile,
  importThemeFile,
  openThemeEditor,
  userThemes,
} from "./userThemes.ts"

/** What can be done with the shown theme, when it is the user's own, and how to get another one. */
export const UserThemeActions = ({ themeId }: { readonly themeId: string }) => {
  const picker = useRef<HTMLInputElement>(null)
  // themeId has the form that userThemeId gives, so each record is converted before comparing. For
  // a built-in theme nothing matches and own is undefined.
  const own = useStateStore(userThemes.store, ({ value: list }) =>
    list.find(theme => userThemeId(theme) === themeId),
  )
  // The error completes the message key: json gives themeMenu.importError_json. After a success
  // nothing is left to do, since importThemeFile adds and chooses the theme itself.
  const take = async (file: File) => {
    const error = await importThemeFile(file)
    if (error) showErrorToast(translate(`themeMenu.importError_${error}`))
  }
  const button = (label: MessageKey, run: () => void) => (
    <Button size="sm" look="outline" onClick={run}>
      {translate(label)}
    </Button>
  )
  return (
    <div data-setting="user-themes" className="mt-2.5 flex flex-wrap gap-1.5">
      {own && (
        <>
          {button("themeMenu.edit", () => openThemeEditor(own.id))}
          {button("themeMenu.export", () => exportThemeFile(own))}
          {button("themeMenu.delete", () => deleteUserTheme(own.id))}
        </>
      )}
      {button("themeMenu.copyCurrent", () => openThemeEditor(createThemeFromCurrent().id))}
      {button("themeMenu.import", () => picker.current?.click())}
      <input
        ref={picker}
        type="file"
        hidden
        accept=".json,application/json"
        aria-label={translate("themeMenu.import")}
        onChange={({ target }) => {
          // Taken out before the value is cleared, because clearing it also empties the input's
          // list of files.
          const [file] = target.files ?? []
          // The same file can be picked again.
          target.value = ""
          if (file) void take(file)
        }}
      />
    </div>
  )
}
