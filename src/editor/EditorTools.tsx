/** The tools that appear beside written text. They load once the first note is on the screen. */
import { useEffect } from "react"
import { EmojiPickPopup } from "./emoji/EmojiPickPopup.tsx"
import { LinkHoverCard } from "./links/LinkHoverCard.tsx"
import { LinkMenu, linkMenuKeys } from "./links/LinkMenu.tsx"
import { linkKeys } from "./links/linkKeys.ts"
import { WikiEditCard } from "./links/WikiEditCard.tsx"
import { activeEditor, changeEditorPlugins } from "./surface/sharedEditor.ts"
import { FormatToolbar, toolbarKeys } from "./toolbar/FormatToolbar.tsx"
import { showFormatToolbar } from "./toolbar/formatToolbarStore.ts"

let isInstalled = false

const installTools = (): void => {
  if (isInstalled) return
  isInstalled = true
  changeEditorPlugins(plugins => [linkMenuKeys, toolbarKeys, ...plugins, linkKeys])
  // The page may have moved since text was selected.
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
