/*
 * Draws a round button for each colour of the palette and hands the name of the clicked one to
 * `onPick`. It keeps no state, so the tick moves only when the caller passes another `value`.
 */
import {
  type PaletteColorName,
  paletteColors,
} from "#core/navigation/classLooks/classAppearance.tsx"
import { classNames } from "#shared/lib/classNames.ts"

interface ColorGridProps {
  /**
   * With undefined, no colour is marked.
   */
  readonly value: string | undefined
  readonly onPick: (color: PaletteColorName) => void
  /**
   * Sets the number of columns, which the grid leaves open.
   */
  readonly className?: string
}

/** The colours of the palette, to pick one from. */
export const ColorGrid = ({ value, onPick, className }: ColorGridProps) => (
  <div className={classNames("grid justify-items-center gap-1", className)}>
    {paletteColors.map(color => (
      <button
        key={color}
        type="button"
        aria-label={color}
        aria-pressed={color === value}
        onClick={() => onPick(color)}
        style={{ background: `var(--color-${color}-500)` }}
        className="grid size-6 place-items-center rounded-full text-xs/none font-bold text-white aria-pressed:outline-2 aria-pressed:outline-offset-2 aria-pressed:outline-foreground touch:size-9"
      >
        {color === value && "✓"}
      </button>
    ))}
  </div>
)
