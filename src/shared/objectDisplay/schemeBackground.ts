import type { CSSProperties } from "react"

/** A background that has one value for light appearance and one for dark. */
export const schemeBackgroundClass =
  "[background:var(--light-background)] dark:[background:var(--dark-background)]"

export const schemeBackground = (light: string, dark: string): CSSProperties =>
  ({ "--light-background": light, "--dark-background": dark }) as CSSProperties
