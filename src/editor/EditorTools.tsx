/** The menus and the toolbar beside the text. They are loaded once the first note is on the screen. */
import { useEffect } from "react"
import { EmojiPickPopup } from "./emoji/EmojiPickPopup.tsx"
import { LinkHoverCard } from "./links/LinkHoverCard.tsx"
import { LinkMenu, linkMenuKeys } from "./links/LinkMenu.tsx"
import { linkKeys, sentAtSign } from "./links/linkKeys.ts"
import { WikiEditCard } from "./links/WikiEditCard.tsx"
import { activeEditor, changeEditorPlugins } from "./surface/sharedEditor.ts"
import { FormatToolbar, toolbarKeys } from "./toolbar/FormatToolbar.tsx"
import { showFormatToolbar } from "./toolbar/formatToolbarStore.ts"

let isInstalled = false

const installTools = (): void => {
  if (isInstalled) return
  isInstalled = true
  changeEditorPlugins(plugins => [linkMenuKeys, toolbarKeys, ...plugins, linkKeys, sentAtSign])
  // Text can have been selected before the toolbar was loaded, and may have moved since.
  if (activeEditor) showFormatToolbar(activeEditor.view, activeEditor.id)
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
