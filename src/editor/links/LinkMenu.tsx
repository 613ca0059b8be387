/** The choice of how to show an address that was just pasted into an empty block. */
import {
  AppWindow,
  Bookmark,
  Link,
  type LucideIcon,
  MessageSquare,
  SquarePlay,
  Star,
} from "lucide-react"
import type { EditorView } from "prosemirror-view"
import { useEffect, useRef } from "react"
import { fetchLinkMetadata, linkToZevrinEmbed } from "#data/assets/linkServices.ts"
import { selectUnlessWriting, targetAfterWait } from "#data/assets/selectUnlessWriting.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { type LinkDisplay, linkDisplayOptions } from "#model/links/linkBlocks.ts"
import { currentPane } from "#model/store/outlineState.ts"
import { dispatch, outlineStore } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { useChosenRow } from "#shared/controls/useChosenRow.ts"
import { clamp } from "#shared/lib/clamp.ts"
import { arrowDirection, wrapIndex } from "#shared/lib/keyLayers.ts"
import { onOutsidePress } from "#shared/lib/overlays.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { coveredByKeyboard } from "#shared/lib/screenKeyboard.ts"
import type { MenuKey } from "../keys/keyHooks.ts"
import { EditorPopup } from "../menus/EditorPopup.tsx"

interface LinkPasteMenu {
  readonly open: boolean
  /** The block with the address. */
  readonly id: string | null
  readonly src: string
  readonly options: readonly LinkDisplay[]
  readonly index: number
  /** The left and the bottom of the caret. */
  readonly x: number
  readonly y: number
}

const linkPasteMenuState = createStateStore<LinkPasteMenu>({
  open: false,
  id: null,
  src: "",
  options: [],
  index: 0,
  x: 0,
  y: 0,
})

const { getState, setState } = linkPasteMenuState

export const closeLinkMenu = (): void => setState({ open: false })

export const openLinkMenu = (view: EditorView, id: string, address: string): void => {
  const src = address.trim()
  const options = linkDisplayOptions(src)
  if (options.length < 2) return
  const { left: x, bottom: y } = view.coordsAtPos(view.state.selection.from)
  setState({ open: true, id, src, options, index: 0, x, y })
}

type LinkMenuStep =
  | { readonly type: "move"; readonly index: number }
  | { readonly type: "choose"; readonly option: LinkDisplay }
  | { readonly type: "close" }
  /** The key is for the text. */
  | { readonly type: "pass" }

const linkMenuKey = ({ open, options, index }: LinkPasteMenu, key: string): LinkMenuStep => {
  if (!open) return { type: "pass" }
  const direction = arrowDirection(key)
  if (direction) return { type: "move", index: wrapIndex(index, direction, options.length) }
  if (key === "Enter") return { type: "choose", option: options[index] ?? "link" }
  return { type: key === "Escape" ? "close" : "pass" }
}

/** What other sites say of the address may take seconds. Whoever writes elsewhere by then goes on. */
const chooseLinkDisplay = async (option: LinkDisplay): Promise<void> => {
  const { id, src } = getState()
  closeLinkMenu()
  if (option === "link" || !id) return
  const pane = currentPane(outlineStore.getState())
  if (option === "zevrin") {
    await linkToZevrinEmbed(id, src, pane)
    return
  }
  const meta = await fetchLinkMetadata(src)
  const op = { type: "linkDisplay", id, as: option, meta: meta && { ...meta } } as const
  dispatch(op, selectUnlessWriting(id), targetAfterWait(id, pane))
}

export const linkPasteMenuKey: MenuKey = (_view, { key }) => {
  const menu = getState()
  if (!menu.open) return null
  const step = linkMenuKey(menu, key)
  switch (step.type) {
    case "move":
      return () => setState({ index: step.index })
    case "choose":
      return () => void chooseLinkDisplay(step.option)
    case "close":
      return closeLinkMenu
    case "pass":
      closeLinkMenu()
      return null
  }
}

// The menu

const rows: Readonly<
  Record<LinkDisplay, { readonly label: MessageKey; readonly icon: LucideIcon }>
> = {
  link: { label: "linkMenu.keepLink", icon: Link },
  zevrin: { label: "linkMenu.zevrin", icon: Star },
  video: { label: "linkMenu.video", icon: SquarePlay },
  tweet: { label: "linkMenu.tweet", icon: MessageSquare },
  webembed: { label: "linkMenu.webembed", icon: AppWindow },
  bookmark: { label: "linkMenu.bookmark", icon: Bookmark },
}

const width = 220

const OpenMenu = ({ options, index, x, y }: LinkPasteMenu) => {
  useLanguage()
  const menu = useRef<HTMLDivElement>(null)
  useEffect(() => onOutsidePress(closeLinkMenu, { ref: menu }), [])
  useChosenRow(menu)
  // At the end of the page the rows would lie below its edge, and on a phone under the keyboard.
  const rowHeight = hasCoarsePointerOnly() ? 44 : 34
  const lowest = innerHeight - coveredByKeyboard() - options.length * rowHeight - 18
  const top = Math.min(y + 4, lowest)
  return (
    <EditorPopup
      ref={menu}
      role="listbox"
      aria-label={translate("linkMenu.label")}
      data-link-menu=""
      focus="editor"
      keepFocus="always"
      className="p-1.25"
      style={{ width, top, left: clamp(x, 8, innerWidth - width - 8) }}
    >
      {options.map((option, at) => {
        const { label, icon: Icon } = rows[option]
        return (
          // biome-ignore lint/a11y/useFocusableInteractive: The focus stays in the text.
          <div
            key={option}
            role="option"
            aria-selected={at === index}
            className="menu-row"
            onMouseMove={() => linkPasteMenuState.setState({ index: at })}
            onMouseDown={event => event.button === 0 && void chooseLinkDisplay(option)}
          >
            <Icon aria-hidden />
            <span className="truncate">{translate(label)}</span>
            {option === "link" && <span className="row-note">↵</span>}
          </div>
        )
      })}
    </EditorPopup>
  )
}

export const LinkMenu = () => {
  const menu = useStateStore(linkPasteMenuState, state => state)
  return menu.open && <OpenMenu {...menu} />
}
