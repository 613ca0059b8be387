/*
 * Draws a callout as the usual text box with an icon button in front of the text. The button opens
 * a menu that changes the type or removes the emoji, and that leads on to a separate emoji picker.
 * Type and emoji live in the block's props and change only through dispatched actions, while the
 * component itself holds just the state of the picker. Menu and picker open one after the other,
 * with the focus handed over when the menu closes.
 */
import { type CalloutType, calloutOf, calloutTypes } from "#model/kinds/calloutsAndTabs.ts"
import type { RowKind } from "../rowKind.ts"
import { TextBox } from "../TextBox.tsx"
import "./callout.css"
import { Flag, Info, Lightbulb, List, type LucideIcon, TriangleAlert } from "lucide-react"
import { useRef, useState } from "react"
import { EmojiPopover } from "#editor/emoji/EmojiPopover.tsx"
import { translate } from "#model/i18n/translate.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import {
  Menu,
  MenuContent,
  MenuItem,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"
import { Popover, PopoverTrigger } from "#shared/controls/Popover.tsx"

/**
 * Typed by CalloutType, so a new type doesn't compile until it has an icon here. Both the button
 * and the entries of the menu read it.
 */
const icons: Readonly<Record<CalloutType, LucideIcon>> = {
  note: Info,
  tip: Lightbulb,
  important: Flag,
  warning: TriangleAlert,
  example: List,
}

interface CalloutIconProps {
  readonly id: string
  readonly pane: string
  readonly type: CalloutType
  /** The emoji that the user chose in place of the icon. */
  readonly icon: unknown
}

/** The icon at the top left of a callout, with a menu for its type and icon. */
const CalloutIcon = ({ id, pane, type, icon }: CalloutIconProps) => {
  // The prop can hold anything. Whatever isn't a string with characters in it counts as no emoji,
  // and the icon of the type is shown.
  const emoji = typeof icon === "string" && icon ? icon : null
  const [isPicking, setPicking] = useState(false)
  /**
   * Set when the menu closes to open the emoji picker, so that the focus goes there instead of
   * back.
   */
  const opensPicker = useRef(false)
  const Icon = icons[type]
  const label = translate("callout.changeType")
  // Null removes the emoji, which brings back the icon of the current type.
  const setEmoji = (chosen: string | null) =>
    dispatch({ type: "setCalloutIcon", id, icon: chosen }, undefined, pane)
  // The button carries data-callout-icon, which textSegments passes over. An emoji in it therefore
  // doesn't shift the offsets of matches in the callout's text.
  return (
    <span className="callout-icon">
      <Menu>
        <HintTooltip label={label}>
          <MenuTrigger
            tabIndex={-1}
            aria-label={label}
            data-callout-icon={type}
            data-callout-emoji={emoji ?? undefined}
            className="touch-area"
          >
            {emoji ?? <Icon aria-hidden />}
          </MenuTrigger>
        </HintTooltip>
        <MenuContent
          aria-label={label}
          onCloseAutoFocus={event => {
            // Closed in any other way, for example with Escape or by choosing a type, the menu
            // gives the focus back to its button as usual.
            if (!opensPicker.current) return
            // Cleared at once, or the next ordinary closing would open the picker again.
            opensPicker.current = false
            // Keeps the menu from moving the focus to its button, which would compete with the
            // picker that opens next.
            event.preventDefault()
            setPicking(true)
          }}
        >
          <MenuRadioGroup
            value={type}
            onValueChange={callout =>
              dispatch({ type: "setCallout", id, callout }, undefined, pane)
            }
          >
            {calloutTypes.map(each => {
              const TypeIcon = icons[each]
              return (
                <MenuRadioItem key={each} value={each}>
                  <TypeIcon aria-hidden className="callout-tint" data-callout={each} />
                  {translate(`callout.${each}`)}
                </MenuRadioItem>
              )
            })}
          </MenuRadioGroup>
          <MenuSeparator />
          <MenuItem
            inset
            onSelect={() => {
              // Only leaves a note for the closing handler. The picker isn't opened here because
              // the menu is still open and holds the focus.
              opensPicker.current = true
            }}
          >
            {translate("callout.chooseEmoji")}
          </MenuItem>
          {emoji && (
            <MenuItem inset onSelect={() => setEmoji(null)}>
              {translate("callout.defaultIcon")}
            </MenuItem>
          )}
        </MenuContent>
      </Menu>
      <Popover open={isPicking} onOpenChange={setPicking}>
        <PopoverTrigger className="callout-anchor" tabIndex={-1} aria-hidden />
        <EmojiPopover
          title={translate("callout.chooseEmoji")}
          remove={emoji && translate("callout.defaultIcon")}
          random={false}
          onSelect={chosen => {
            // A call without an emoji is taken as a wish to remove it, so undefined becomes the
            // null that the action carries.
            setEmoji(chosen ?? null)
            setPicking(false)
          }}
        />
      </Popover>
    </span>
  )
}

export const callout: RowKind = {
  layout: { row: "row-boxed", marker: "h-9", text: "row-box row-callout", height: 44, line: 24 },
  role: { role: "note" },
  // The type goes to two places: to the box as data-callout, and to the icon, which also uses it
  // as the selected entry of its menu.
  body: row => {
    const { props } = row.block
    const type = calloutOf(props)
    return (
      <TextBox
        row={row}
        data-callout={type}
        before={<CalloutIcon id={row.id} pane={row.pane} type={type} icon={props?.icon} />}
      />
    )
  },
  hasHandle: true,
}
