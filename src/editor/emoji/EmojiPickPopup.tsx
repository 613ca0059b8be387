/** The grid of emoji that a command of the slash menu opens at the caret. */
import { useRef } from "react"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { belowCaret, createCaretPick, EditorPopup, useOutsideClose } from "../menus/EditorPopup.tsx"
import { insertEmoji } from "../menus/linkInsertion.ts"
import type { CaretAnchor } from "../menus/suggestState.ts"
import { LazyEmojiPicker } from "./EmojiPopover.tsx"

/**
 * One state for the whole module, so a command can open the popup without knowing the component
 * that shows it.
 */
const emojiPickState = createCaretPick()

export const openEmojiPick = emojiPickState.open
const closeEmojiPick = emojiPickState.close

/**
 * The range starts and ends at the same position, so the emoji is inserted there and replaces
 * nothing.
 */
const insertPickedEmoji = (emoji: string): void =>
  emojiPickState.finish((view, at) => insertEmoji(view, at, at, emoji))

const OpenPicker = ({ pick }: { readonly pick: CaretAnchor }) => {
  useLanguage()
  const popup = useRef<HTMLDivElement>(null)
  useOutsideClose(popup, closeEmojiPick)
  return (
    <EditorPopup
      shielded
      ref={popup}
      role="dialog"
      aria-label={translate("slash.emoji")}
      data-emoji-pick=""
      // The grid listens for its keys on the whole page, so the popup must let them through.
      data-editor-popup=""
      focus="editor"
      className="overflow-hidden"
      style={belowCaret(pick, 320, 392)}
      onKeyDown={event => {
        // While an input method is composing, Escape belongs to it and must not close the popup.
        // Other keys pass through to the grid.
        if (event.key !== "Escape" || isComposingKey(event.nativeEvent)) return
        event.preventDefault()
        closeEmojiPick()
      }}
    >
      <LazyEmojiPicker
        title={translate("slash.emojiTitle")}
        remove={null}
        random={false}
        onSelect={emoji => emoji && insertPickedEmoji(emoji)}
      />
    </EditorPopup>
  )
}

export const EmojiPickPopup = () => {
  // `OpenPicker` is mounted only while there is a pick, so its listener for clicks outside exists
  // only then and each opening starts with a fresh grid.
  const pick = emojiPickState.usePick()
  return pick && <OpenPicker pick={pick} />
}
