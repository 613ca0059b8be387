import { type ComponentProps, useState } from "react"
import { Menu, MenuContent, MenuTrigger } from "./Menu.tsx"

export interface MenuPoint {
  readonly x: number
  readonly y: number
}

interface PointMenuProps extends Omit<ComponentProps<typeof MenuContent>, "align"> {
  /** Where in the window the menu opens; null while it is closed. */
  at: MenuPoint | null
  onClose: () => void
}

/** A menu that belongs to a place instead of a button. It takes the same items as any other. */
export const PointMenu = ({ at, onClose, ...content }: PointMenuProps) => {
  // The last place is kept, so that the menu does not jump while it fades.
  const [place, setPlace] = useState(at)
  if (at && at !== place) setPlace(at)
  return (
    <Menu
      // Radix measures the anchor only when the menu opens.
      key={place ? `${place.x} ${place.y}` : ""}
      open={at !== null}
      onOpenChange={open => {
        if (!open) onClose()
      }}
    >
      <MenuTrigger asChild>
        <span
          aria-hidden
          tabIndex={-1}
          className="pointer-events-none fixed size-0"
          style={{ left: place?.x ?? 0, top: place?.y ?? 0 }}
        />
      </MenuTrigger>
      <MenuContent sideOffset={2} {...content} />
    </Menu>
  )
}
