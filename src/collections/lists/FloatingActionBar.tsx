import type { ReactNode } from "react"

interface FloatingActionBarProps {
  /** The data attribute that the bar is found by. */
  readonly mark: string
  readonly children: ReactNode
}

/** What can be done with the selected rows, above the lower edge of the list while it scrolls. */
export const FloatingActionBar = ({ mark, children }: FloatingActionBarProps) => (
  <div
    {...{ [mark]: "" }}
    className="pointer-events-none sticky bottom-4 z-20 mt-4 flex justify-center"
  >
    <div
      role="toolbar"
      className="floating float-in pointer-events-auto flex max-w-full flex-wrap items-center gap-1 p-1.5"
    >
      {children}
    </div>
  </div>
)
