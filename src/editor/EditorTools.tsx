/** The tools that appear beside written text. They load once the first note is on the screen. */
import { useEffect } from "react"
import { EmojiPickPopup } from "./emoji/EmojiPickPopup.tsx"
import { type KeyHooks, keyHooks, setKeyHooks } from "./keys/keyHooks.ts"
import { editLinkAtCaret, LinkHoverCard } from "./links/LinkHoverCard.tsx"
import { closeLinkMenu, LinkMenu, linkPasteMenuKey, openLinkMenu } from "./links/LinkMenu.tsx"
import { linkCardAtCaret, wikiEditAtCaret } from "./links/linkSpots.ts"
import { editWikiLinkAtCaret, WikiEditCard } from "./links/WikiEditCard.tsx"
import { whenSuggestionsClose } from "./menus/suggestState.ts"
import { setEditorHooks } from "./surface/editorHooks.ts"
import { activeEditor } from "./surface/sharedEditor.ts"
import { FormatToolbar, focusToolbar } from "./toolbar/FormatToolbar.tsx"
import {
  closeFormatToolbar,
  closeToolbarOnEditingChange,
  formatToolbarStore,
  setToolbarMode,
  showFormatToolbar,
} from "./toolbar/formatToolbarStore.ts"
import { openSuperLink } from "./toolbar/superLink.ts"

const linkEditorAtCaret: KeyHooks["linkEditorAtCaret"] = (view, state) => {
  const link = linkCardAtCaret(view, state)
  if (link) return () => editLinkAtCaret(link)
  const wikiLink = wikiEditAtCaret(view, state)
  return wikiLink && (() => editWikiLinkAtCaret(wikiLink))
}

let installed = false

const installTools = (): void => {
  if (installed) return
  installed = true
  setEditorHooks({ showToolbar: showFormatToolbar, closeToolbar: closeFormatToolbar })
  setKeyHooks({
    menuKeys: [linkPasteMenuKey, toolbarKey, ...keyHooks.menuKeys],
    openSuperLink,
    editSelectionLink: () => setToolbarMode("link"),
    linkEditorAtCaret,
    openLinkMenu,
  })
  closeToolbarOnEditingChange()
  whenSuggestionsClose(closeLinkMenu)
  // Text may have been selected before the tools were there.
  if (activeEditor) showFormatToolbar(activeEditor.view, activeEditor.id)
}

/** `Alt+F10` leads to the toolbar, as in other editors; `Escape` back from its colours and styles. */
const toolbarKey: KeyHooks["menuKeys"][number] = (view, { key, altKey }) => {
  const { open, mode } = formatToolbarStore.getState()
  const isInPanel = open && (mode === "color" || mode === "kind")
  if (isInPanel && key === "Escape") return () => setToolbarMode("main")
  return altKey && key === "F10" && !view.state.selection.empty ? focusToolbar : null
}

export const EditorTools = () => {
  useEffect(installTools, [])
  return (
    <>
      <FormatToolbar />
      <LinkHoverCard />
      <WikiEditCard />
      <LinkMenu />
      <EmojiPickPopup />
    </>
  )
}
