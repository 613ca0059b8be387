/*
 * Offers a toggle for the wide page layout. The pressed state is read from the editor preferences
 * and a click changes it there, so the button holds no state of its own and follows changes made
 * elsewhere.
 */
import { MoveHorizontal } from "lucide-react"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { editorPrefsStore, toggleWideLayout } from "#data/prefs/editorPrefs.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"

export const FullWidthButton = () => {
  const isWide = useStateStore(editorPrefsStore, ({ wide }) => wide)
  return (
    <IconButton
      label={translate("topBar.fullWidth")}
      keys={shortcutHint("pageWide")}
      pressed={isWide}
      onClick={toggleWideLayout}
    >
      <MoveHorizontal aria-hidden />
    </IconButton>
  )
}
