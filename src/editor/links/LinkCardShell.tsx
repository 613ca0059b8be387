/** What the cards beside links have in common. */
import type { KeyboardEvent, ReactNode, RefObject } from "react"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { placePopup } from "#shared/lib/placePopup.ts"
import { EditorPopup } from "../menus/EditorPopup.tsx"
import { returnToText } from "../surface/returnToText.ts"
import type { CardAnchor } from "./linkSpots.ts"

export type CardMode = "card" | "edit"

interface LinkCardShellProps {
  readonly card: RefObject<HTMLDivElement | null>
  readonly attribute: "data-link-hover" | "data-wiki-edit"
  readonly mode: CardMode
  readonly label: string
  readonly anchor: CardAnchor
  /** The height of the form. */
  readonly formHeight: number
  readonly onClose: () => void
  readonly children: ReactNode
}

/**
 * In pixels, and equal to the 24rem in the class below if the root size is 16px. A change to one
 * needs the same change to the other.
 */
const widest = 384

/**
 * The mode decides on the height to reserve and on where the focus goes: into the popup for a
 * form, while it stays in the editor for a bar.
 */
export const LinkCardShell = ({
  card,
  attribute,
  mode,
  label,
  anchor,
  formHeight,
  onClose,
  children,
}: LinkCardShellProps) => {
  const isForm = mode === "edit"
  const { x, top, y: bottom } = anchor
  const room = { width: innerWidth, height: innerHeight }
  // With a formHeight of 300, a form needs 308 pixels and a bar 48. In a window 400 wide, the
  // width is min(384, 368) = 368.
  const place = placePopup({ x, top, bottom }, room, {
    clampX: { width: Math.min(widest, innerWidth - 32), margin: 8 },
    vertical: {
      kind: "flip",
      gap: 4,
      need: 8 + (isForm ? formHeight : 40),
      above: "any",
      shortAtEqual: true,
    },
  })
  const press = (event: KeyboardEvent) => {
    // An Escape that ends the composing of an input method isn't meant for the card.
    if (event.key !== "Escape" || isComposingKey(event.nativeEvent)) return
    event.preventDefault()
    onClose()
    // Comes after closing: the focus may be in a field of the form, which goes away with the card,
    // and typing should go on in the text.
    returnToText()
  }
  return (
    <EditorPopup
      ref={card}
      {...{ [attribute]: mode }}
      role="dialog"
      aria-label={label}
      focus={isForm ? "popup" : "editor"}
      keepFocus="exceptInputs"
      className="max-w-[min(24rem,calc(100vw-2rem))]"
      style={place}
      onKeyDown={press}
    >
      {children}
    </EditorPopup>
  )
}
