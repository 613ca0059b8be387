import type { ReactNode } from "react"

/**
 * Free space below an outline in which a press begins to write. It overlaps what follows, so it
 * takes up no space.
 */
export const OutlineTail = ({ children }: { readonly children?: ReactNode }) => (
  <div aria-hidden data-outline-tail="" className="-mb-10 h-10 cursor-text">
    {children}
  </div>
)
