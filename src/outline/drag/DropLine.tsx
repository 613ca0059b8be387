import { useStateStore } from "#model/store/useOutlineStore.ts"
import { dragStore } from "./dropTarget.ts"

/** Where the dragged blocks would land. Drawn once, above their copy, which would hide it. */
export const DropLine = () => {
  const line = useStateStore(dragStore, state => state.line)
  if (!line) return null
  const { top, left, width } = line
  return (
    <div
      data-drop-line=""
      className="pointer-events-none fixed z-61 h-0.5 rounded-full bg-indicator"
      style={{ top: top - 1, left, width }}
    >
      <span className="absolute -top-[3px] -left-1 size-2 rounded-full border-2 border-indicator bg-background" />
    </div>
  )
}
