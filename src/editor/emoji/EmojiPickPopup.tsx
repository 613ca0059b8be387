/** The grid of emoji that the slash menu opens at the caret. */
import type { EditorView } from "prosemirror-view"
import { useEffect, useRef } from "react"
import { pushRecentEmoji } from "#data/prefs/recentEmoji.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { onOutsidePress } from "#shared/lib/overlays.ts"
import { belowCaret, EditorPopup } from "../menus/EditorPopup.tsx"
import type { CaretAnchor } from "../menus/suggestState.ts"
import { textEnd } from "../surface/editorText.ts"
import { activeEditor, locateBlock } from "../surface/sharedEditor.ts"
import { emojiPickState, takeEmojiPick } from "./emojiPick.ts"
import { insertEmoji } from "./insertEmoji.ts"
import { LazyEmojiPicker } from "./LazyEmojiPicker.tsx"

const closeEmojiPick = (view: EditorView): void => {
  if (takeEmojiPick()) view.focus()
}

const insertPickedEmoji = (view: EditorView, emoji: string): void => {
  const pick = takeEmojiPick()
  // The text may have been changed on another device meanwhile, or be gone.
  if (!pick || !activeEditor || !locateBlock(activeEditor.id)) return
  pushRecentEmoji(emoji)
  const at = Math.min(pick.from, textEnd(view.state.doc))
  insertEmoji(view, at, at, emoji)
}

interface OpenPickerProps {
  readonly pick: CaretAnchor
  readonly view: EditorView
}

const OpenPicker = ({ pick, view }: OpenPickerProps) => {
  useLanguage()
  const popup = useRef<HTMLDivElement>(null)
  useEffect(() => onOutsidePress(() => closeEmojiPick(view), { ref: popup }), [view])
  return (
    <EditorPopup
      ref={popup}
      role="dialog"
      aria-label={translate("slash.emoji")}
      data-emoji-pick=""
      // The grid listens for its keys on the whole page, where a popup with the focus lets none go.
      data-editor-popup=""
      focus="editor"
      className="overflow-hidden"
      style={belowCaret(pick, 320, 392)}
      onKeyDown={event => {
        if (event.key !== "Escape" || isComposingKey(event.nativeEvent)) return
        event.preventDefault()
        closeEmojiPick(view)
      }}
    >
      <LazyEmojiPicker
        title={translate("slash.emojiTitle")}
        remove={null}
        random={false}
        onSelect={emoji => emoji && insertPickedEmoji(view, emoji)}
      />
    </EditorPopup>
  )
}

export const EmojiPickPopup = () => {
  const pick = useStateStore(emojiPickState, state => state.pick)
  return pick && activeEditor && <OpenPicker pick={pick} view={activeEditor.view} />
}
