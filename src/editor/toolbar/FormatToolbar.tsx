/*
 * Draws the bar of formatting buttons at the selected text, together with the panels that can take
 * its place. All parts share `formatToolbarStore`: a button either changes the text through
 * `formatActions` or sets the mode there, and the mode decides which panel is drawn. While the
 * toolbar is open, scrolling and resizing measure the text again and write its place back into the
 * store, from which the popup is then placed. Keys lead from the text into the toolbar through
 * `toolbarKeys`, and back through `moveFocus`.
 */
import {
  AtSign,
  Bold,
  Code,
  IndentDecrease,
  IndentIncrease,
  Italic,
  Link,
  type LucideIcon,
  Palette,
  Strikethrough,
  Underline,
} from "lucide-react"
import type { EditorView } from "prosemirror-view"
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from "react"
import type { CommandId } from "#core/navigation/keys/commandTable.ts"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { elementOf, pageScrollers } from "#shared/lib/domAttributes.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { onOutsidePress } from "#shared/lib/overlays.ts"
import { coveredByKeyboard, hasCoarsePointerOnly, inAppShell } from "#shared/lib/platform.ts"
import { scrollParentOf } from "#shared/lib/scrollParent.ts"
import { highlightText, textHighlights } from "#shared/lib/textHighlights.ts"
import { keyPlugin } from "../keys/keyPress.ts"
import { EditorPopup } from "../menus/EditorPopup.tsx"
import { placeAtCaret, useViewportChanges } from "../menus/placeAtCaret.ts"
import { SlashIcon } from "../menus/SlashIcon.tsx"
import { textEnd } from "../surface/editorText.ts"
import { activeEditor } from "../surface/sharedEditor.ts"
import { formatActions } from "./formatActions.ts"
import {
  activeToolbarItems,
  canChangeKind,
  closeFormatToolbar,
  type FormatToolbarState,
  formatToolbarStore,
  isFocusInToolbar,
  type PressableItem,
  placeToolbar,
  type Size,
  setToolbarMode,
  toolbarAnchor,
} from "./formatToolbarStore.ts"
import { SuperLinkPicker } from "./SuperLinkPicker.tsx"
import { ColorPanel, KindMenu, LinkUrlForm } from "./toolbarPanels.tsx"
import "./formatToolbar.css"

// The buttons

interface ToolbarItem {
  /**
   * Also ends up in `data-format` and is looked up among the active items, so it must be unique
   * over all groups.
   */
  readonly id: PressableItem | "outdent" | "indent" | "mention"
  readonly label: MessageKey
  /**
   * Left out for the kind alone, whose button shows the icon of the current kind instead, or that
   * of "text" when there is none.
   */
  readonly icon?: LucideIcon
  readonly shortcut?: CommandId
  readonly press: () => void
}

/** The buttons, in groups with lines between them. */
const items: readonly (readonly ToolbarItem[])[] = [
  [
    {
      id: "bold",
      label: "formatToolbar.bold",
      icon: Bold,
      shortcut: "bold",
      press: () => formatActions.toggleMark("bold"),
    },
    {
      id: "italic",
      label: "formatToolbar.italic",
      icon: Italic,
      shortcut: "italic",
      press: () => formatActions.toggleMark("italic"),
    },
    {
      id: "strike",
      label: "formatToolbar.strikethrough",
      icon: Strikethrough,
      shortcut: "strike",
      press: () => formatActions.toggleMark("strike"),
    },
    {
      id: "underline",
      label: "formatToolbar.underline",
      icon: Underline,
      shortcut: "underline",
      press: () => formatActions.toggleMark("underline"),
    },
  ],
  [
    {
      id: "outdent",
      label: "formatToolbar.outdent",
      icon: IndentDecrease,
      shortcut: "outdent",
      press: () => formatActions.shiftBlock("outdent"),
    },
    {
      id: "indent",
      label: "formatToolbar.indent",
      icon: IndentIncrease,
      shortcut: "indent",
      press: () => formatActions.shiftBlock("indent"),
    },
  ],
  [
    {
      id: "link",
      label: "formatToolbar.link",
      icon: Link,
      shortcut: "link",
      // Leaves the text as it is and only swaps the buttons for a panel. The color and the kind
      // work the same way.
      press: () => setToolbarMode("link"),
    },
    {
      id: "code",
      label: "formatToolbar.inlineCode",
      icon: Code,
      shortcut: "code",
      press: () => formatActions.toggleMark("code"),
    },
  ],
  [
    {
      id: "color",
      label: "formatToolbar.color",
      icon: Palette,
      press: () => setToolbarMode("color"),
    },
    { id: "kind", label: "blockMenu.blockStyle", press: () => setToolbarMode("kind") },
  ],
  [
    {
      id: "mention",
      label: "formatToolbar.superLinking",
      icon: AtSign,
      shortcut: "mention",
      press: formatActions.openSuperLink,
    },
  ],
]

/**
 * These do something once and have no state of being on. They get `undefined` for `pressed`, which
 * keeps them apart from a format that is merely off.
 */
const neverPressed: readonly ToolbarItem["id"][] = ["outdent", "indent", "mention"]

const MainPanel = ({ toolbar }: { readonly toolbar: FormatToolbarState }) => {
  // The wider type lets `includes` be asked about every id, also those that can't be active.
  const pressed: readonly string[] = activeToolbarItems(toolbar)
  return (
    <div className="flex flex-wrap items-center justify-center gap-0.5 p-1">
      {items.map((group, at) => (
        <div
          key={at}
          className={classNames(
            "flex items-center gap-0.5",
            at > 0 && "border-s border-border ps-1 ms-0.5 touch:border-0 touch:ps-0 touch:ms-0",
          )}
        >
          {group
            .filter(({ id }) => id !== "kind" || canChangeKind(toolbar))
            .map(({ id, label, icon: Icon, shortcut, press }) => (
              <IconButton
                key={id}
                data-format={id}
                label={translate(label)}
                keys={shortcut && (shortcutHint(shortcut) || undefined)}
                pressed={neverPressed.includes(id) ? undefined : pressed.includes(id)}
                className="size-8"
                onClick={press}
              >
                {Icon ? <Icon /> : <SlashIcon id={toolbar.kind ?? "text"} />}
              </IconButton>
            ))}
        </div>
      ))}
    </div>
  )
}

// The place of the toolbar

const viewportRoom = () => ({
  left: document.querySelector("main")?.getBoundingClientRect().left ?? 0,
  width: innerWidth,
  height: innerHeight - coveredByKeyboard(),
})

/** Moves the toolbar with the text, or hides it if the text was scrolled out of sight. */
const remeasure = (view: EditorView): void => {
  // Runs in a later frame, when the toolbar may have been closed or the editor taken out of the
  // page. Nothing is measured then.
  const { dom, state } = view
  const { open, from, to } = formatToolbarStore.getState()
  if (!open || !dom.isConnected) return
  // The stored positions can lie behind a text that has become shorter. With 3 and 12 stored and
  // an end of 8, the anchor is measured from 3 to 8.
  const end = textEnd(state.doc)
  const anchor = toolbarAnchor(view, Math.min(from, end), Math.min(to, end))
  const page = scrollParentOf(dom)?.getBoundingClientRect()
  // One visible strip of the text is enough. If the page begins at 50, text that ends at 40 is out
  // of sight, and text that ends at 60 still counts as visible. The window limits this too, for a
  // page that reaches beyond it.
  const isVisible =
    anchor.bottom > Math.max(0, page?.top ?? 0) &&
    anchor.y < Math.min(innerHeight, page?.bottom ?? innerHeight)
  // The toolbar stays while somebody types in one of its fields.
  formatToolbarStore.setState({ ...anchor, hidden: !isVisible && !isFocusInToolbar() })
}

/**
 * Returns the function that ends the following, which the effect in `OpenToolbar` hands on to
 * React.
 */
const followScrolling = (view: EditorView): (() => void) => {
  let frame = 0
  const schedule = ({ target }: Event) => {
    // Scrolling inside a panel of the toolbar doesn't move the text.
    if (elementOf(target)?.closest("[data-format-toolbar]")) return
    // Many events in one frame lead to a single measurement: while a frame is pending its number
    // isn't 0, and no other is requested. It is reset before measuring, so that the next event can
    // request one again.
    frame ||= requestAnimationFrame(() => {
      frame = 0
      remeasure(view)
    })
  }
  // Scroll events of elements don't bubble. Only by capturing them does the window learn of every
  // container that scrolls around the text.
  addEventListener("scroll", schedule, { capture: true, passive: true })
  addEventListener("resize", schedule)
  return () => {
    // Otherwise a pending frame would still write into the store after the toolbar is gone.
    cancelAnimationFrame(frame)
    // The listener is only found with the same `capture` as when it was added.
    removeEventListener("scroll", schedule, { capture: true })
    removeEventListener("resize", schedule)
  }
}

/** Whether a press leaves the toolbar open: in the text, or on a scroll bar, which reports its container. */
const keepsToolbar = (view: EditorView) => (target: EventTarget | null) =>
  elementOf(target)?.matches(pageScrollers) || view.dom.contains(target as Node | null)

/** Marks the selected text while a field of the toolbar has the focus. Browsers don't show it then. */
const showHeldSelection = (
  view: EditorView,
  from: number,
  to: number,
): (() => void) | undefined => {
  // Without a range to show there is nothing to undo either, so the effect gets no cleanup.
  if (!textHighlights() || from === to) return
  const range = document.createRange()
  // Positions in the document become nodes and offsets of the page, since a highlight takes DOM
  // ranges.
  const [start, end] = [view.domAtPos(from), view.domAtPos(to)]
  range.setStart(start.node, start.offset)
  range.setEnd(end.node, end.offset)
  highlightText("held-selection", [range])
  // An empty list takes the mark away when the field closes or the selection changes.
  return () => highlightText("held-selection", [])
}

// Keys

/** Moves the focus among the buttons. `Escape` leads from a panel to the buttons and then to the text. */
const moveFocus = (event: KeyboardEvent<HTMLDivElement>, view: EditorView): void => {
  // In a field, arrows, `Tab` and `Escape` are left to the field, and keys of a composition to the
  // input method.
  const isInput = event.target instanceof HTMLInputElement
  if (isInput || isComposingKey(event.nativeEvent)) return
  const { key, shiftKey } = event
  if (key === "Escape") {
    event.preventDefault()
    // One step at a time: with the color panel open, the first `Escape` shows the buttons and the
    // second goes to the text.
    if (formatToolbarStore.getState().mode === "main") view.focus()
    else setToolbarMode("main")
    return
  }
  const isBack = key === "ArrowLeft" || key === "ArrowUp" || (key === "Tab" && shiftKey)
  if (!isBack && !["ArrowRight", "ArrowDown", "Tab"].includes(key)) return
  // Keeps `Tab` from leaving the toolbar and the arrows from scrolling.
  event.preventDefault()
  const buttons = [...event.currentTarget.querySelectorAll("button")]
  const at = buttons.indexOf(event.target as HTMLButtonElement)
  // Goes round at both ends. With 5 buttons, forward from 4 gives 5 % 5 = 0, the first; back from
  // 0 gives -1, which `at` takes for the last.
  buttons.at((at + (isBack ? -1 : 1)) % buttons.length)?.focus()
}

/**
 * Does nothing while no toolbar is drawn, for example when it is hidden.
 */
const focusToolbar = (): void =>
  document.querySelector<HTMLElement>("[data-format-toolbar] button")?.focus()

/** `Alt+F10` focuses the toolbar, as in other editors. `Escape` closes its panels. */
export const toolbarKeys = keyPlugin((view, { key, altKey }) => {
  const { open, mode } = formatToolbarStore.getState()
  // Handles keys pressed in the text, where the focus may stay while one of these two panels is
  // open. The modes with a field of their own are not covered here.
  const isInPanel = open && (mode === "color" || mode === "kind")
  if (isInPanel && key === "Escape") return setToolbarMode("main")
  // The focus moves only if text is selected, since it is the last link of the chain.
  return altKey && key === "F10" && !view.state.selection.empty && focusToolbar()
})

// The toolbar

const Toolbar = ({ view }: { readonly view: EditorView }) => {
  useLanguage()
  const toolbar = useStateStore(formatToolbarStore, state => state)
  const { mode, mention, from, to } = toolbar
  const element = useRef<HTMLDivElement>(null)
  const [size, setSize] = useState<Size>({ width: 0, height: 0 })

  // Runs after each rendering, because any change of panel or label can change the size. Returning
  // the known object when nothing changed is what ends the cycle: 0 × 0 becomes 320 × 40, the next
  // run measures the same, and React stops. As a layout effect it corrects the place before
  // anything is painted.
  useLayoutEffect(() => {
    const { offsetWidth: width, offsetHeight: height } = element.current!
    setSize(known => (known.width === width && known.height === height ? known : { width, height }))
  })
  // A focus that is still in the text isn't on the body, and stays where it is.
  useLayoutEffect(() => {
    // The focused button disappeared together with its panel.
    if (mode !== "mention" && document.activeElement === document.body) focusToolbar()
  }, [mode])
  useEffect(() => {
    const leave = () => {
      // Has to be asked before closing, which takes the focused element away.
      const hadFocus = isFocusInToolbar()
      closeFormatToolbar()
      // The text has the focus again before the press has its usual effect, such as ending the editing.
      if (hadFocus) view.focus()
    }
    return onOutsidePress(leave, { ref: element, inside: keepsToolbar(view) })
  }, [view])
  // In these modes the focus goes to a field, and the selection in the text has to be marked by
  // other means.
  const hasField = mode === "link" || mode === "mention"
  useEffect(
    () => (hasField ? showHeldSelection(view, from, to) : undefined),
    [hasField, view, from, to],
  )

  useViewportChanges()
  // The names change here: `y` in the store is the upper edge of the text, while `placeAtCaret`
  // calls the lower edge `y`.
  const { left: x, y: top, bottom: y } = toolbar
  const place =
    mode === "mention"
      ? placeAtCaret({ x, top, y }, size.width)
      : placeToolbar(toolbar, size, viewportRoom(), hasCoarsePointerOnly())
  // The attribute `data-format-toolbar` is more than a mark for styles: `focusToolbar` and
  // `followScrolling` find the toolbar by it.
  return (
    <EditorPopup
      ref={element}
      data-format-toolbar={mode}
      role="toolbar"
      aria-label={translate("formatToolbar.textFormatting")}
      focus="editor"
      className="flex max-w-[calc(100vw-1rem)] flex-col overflow-hidden"
      style={place}
      onKeyDown={event => moveFocus(event, view)}
    >
      {mode === "main" && <MainPanel toolbar={toolbar} />}
      {mode === "link" && <LinkUrlForm href={toolbar.active.link ?? ""} view={view} />}
      {mode === "color" && <ColorPanel active={toolbar.active} />}
      {mode === "kind" && <KindMenu kind={toolbar.kind} />}
      {mode === "mention" && <SuperLinkPicker view={view} snapshot={mention} />}
    </EditorPopup>
  )
}

/**
 * Stays mounted while the toolbar is hidden, so that the listeners go on. If they lived in
 * `Toolbar`, hiding it would end them, and scrolling back would not show it again.
 */
const OpenToolbar = ({ view }: { readonly view: EditorView }) => {
  // Picks one value instead of the whole state, so that a new place alone doesn't render this part
  // again.
  const isHidden = useStateStore(formatToolbarStore, ({ hidden }) => hidden)
  const hasField = useStateStore(
    formatToolbarStore,
    ({ mode }) => mode === "link" || mode === "mention",
  )
  useEffect(() => followScrolling(view), [view])
  // The mobile applications have their own toolbar, but not these fields.
  return isHidden || (inAppShell() && !hasField) ? null : <Toolbar view={view} />
}

/**
 * Closing unmounts everything below, which also ends the listeners and clears the marked
 * selection.
 */
export const FormatToolbar = () => {
  const isOpen = useStateStore(formatToolbarStore, ({ open }) => open)
  return isOpen && activeEditor && <OpenToolbar view={activeEditor.view} />
}
