/** The menu with ways to show an address that was pasted into an empty block. */
import type { EditorView } from "prosemirror-view"
import { useEffect, useRef } from "react"
import { describeLinkBlock, linkToZevrinEmbed } from "#data/assets/linkServices.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import type { LinkDisplay } from "#model/links/linkBlocks.ts"
import { currentPane } from "#model/store/outlineState.ts"
import { dispatchAndFocus, outlineStore } from "#model/store/outlineStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { useChosenRow } from "#shared/controls/chosenRow.ts"
import { clamp } from "#shared/lib/clamp.ts"
import { arrowDirection, wrapIndex } from "#shared/lib/keyLayers.ts"
import { onOutsidePress } from "#shared/lib/overlays.ts"
import { coveredByKeyboard, hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { keyPlugin } from "../keys/keyPress.ts"
import { EditorPopup } from "../menus/EditorPopup.tsx"
import { type LinkPasteMenu, linkPasteMenuState } from "../menus/suggestState.ts"
import { pressKey } from "../nextWord/typedKeys.ts"
import { activeEditor } from "../surface/sharedEditor.ts"
import { linkDisplayIcons } from "./linkDisplayIcons.ts"

/**
 * Shared by the key plugin and the component, so arrow keys and the pointer move the same index.
 */
const { getState, setState } = linkPasteMenuState

const closeLinkMenu = (): void => setState({ open: false })

/** Applies the chosen way, and goes to the next line: the title of a web page can take seconds. */
const chooseLinkDisplay = (view: EditorView, option: LinkDisplay): void => {
  // Read before closing, so that the choice rests on the block and address for which the menu was
  // opened.
  const { id, src } = getState()
  closeLinkMenu()
  // These two go on to the next line by an ordinary Enter. The menu has to be closed by then,
  // since linkMenuKeys takes an Enter as a choice while it is open.
  if (option === "link" || option === "zevrin") pressKey(view, "Enter")
  else {
    // The block changes at once and writing goes on. Its description is fetched afterwards,
    // without anyone waiting for it.
    dispatchAndFocus({ type: "linkDisplay", id, as: option, writeOn: true })
    void describeLinkBlock(id, src)
  }
  if (option === "zevrin") void linkToZevrinEmbed(id, src, currentPane(outlineStore.getState()))
}

/**
 * While the menu is closed, false leaves each key to the editor. While it is open, arrows move the
 * choice, Enter applies it and Escape closes the menu with the address left as it is.
 */
export const linkMenuKeys = keyPlugin((view, { key }) => {
  const { open, options, index } = getState()
  if (!open) return false
  const direction = arrowDirection(key)
  if (direction) return setState({ index: wrapIndex(index, direction, options.length) })
  // If the index points to no option, the plain link is kept, which changes the least.
  if (key === "Enter") return chooseLinkDisplay(view, options[index] ?? "link")
  if (key === "Escape") return closeLinkMenu()
  // Any other key is meant for the text.
  closeLinkMenu()
  // The key still has to reach the editor, so that the typed character isn't lost with the menu.
  return false
})

// The menu

const labels: Readonly<Record<LinkDisplay, MessageKey>> = {
  link: "linkMenu.keepLink",
  zevrin: "linkMenu.zevrin",
  video: "linkMenu.video",
  tweet: "linkMenu.tweet",
  webembed: "linkMenu.webembed",
  bookmark: "linkMenu.bookmark",
}

/**
 * In pixels. It sets the style and also the limit on the right: in a window 1000 wide, left is at
 * most 1000 - 220 - 8 = 772.
 */
const width = 220

const OpenMenu = ({ options, index, x, y }: LinkPasteMenu) => {
  useLanguage()
  const menu = useRef<HTMLDivElement>(null)
  // closeLinkMenu is the same function for the life of the module, so the effect needs no
  // dependencies and runs once per opening.
  useEffect(() => onOutsidePress(closeLinkMenu, { ref: menu }), [])
  useChosenRow(menu)
  // The menu must end above the edge of the window, and on phones above the keyboard.
  const rowHeight = hasCoarsePointerOnly() ? 44 : 34
  // Four rows of 34 in a window 800 high without a keyboard give 800 - 136 - 18 = 646. For a y of
  // 700, the menu then starts at 646 and not at 704. Rows of 44 for touch raise it further.
  const lowest = innerHeight - coveredByKeyboard() - options.length * rowHeight - 18
  const top = Math.min(y + 4, lowest)
  return (
    <EditorPopup
      ref={menu}
      role="listbox"
      aria-label={translate("linkMenu.label")}
      data-link-menu=""
      focus="editor"
      className="p-1.25"
      style={{ width, top, left: clamp(x, 8, innerWidth - width - 8) }}
    >
      {options.map((option, at) => {
        const Icon = linkDisplayIcons[option]
        return (
          // biome-ignore lint/a11y/useFocusableInteractive: The focus stays in the text.
          <div
            key={option}
            role="option"
            aria-selected={at === index}
            className="menu-row"
            onMouseMove={() => linkPasteMenuState.setState({ index: at })}
            onMouseDown={event => {
              // Acts on pressing, with the main button only. Without an active editor there is no
              // view to apply the choice to, and the press does nothing.
              if (event.button === 0 && activeEditor) chooseLinkDisplay(activeEditor.view, option)
            }}
          >
            <Icon aria-hidden />
            <span className="truncate">{translate(labels[option])}</span>
            {option === "link" && <span className="row-hint">↵</span>}
          </div>
        )
      })}
    </EditorPopup>
  )
}

/**
 * Kept apart from OpenMenu, so that the hooks in there, with their effect for presses outside,
 * start when the menu opens and end when it closes.
 */
export const LinkMenu = () => {
  const menu = useStateStore(linkPasteMenuState, state => state)
  return menu.open && <OpenMenu {...menu} />
}
