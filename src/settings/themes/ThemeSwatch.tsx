/*
 * Draws a small pill in a theme's own background with four dots in its other colours. The values
 * come from the page's stylesheet by way of readThemeTokens, so a theme needs no separate preview
 * data.
 */
import { useMemo } from "react"
import type { ColorTokenName } from "#shared/lib/theme/themeTokens.ts"
import { readThemeTokens } from "./themeOnScreen.ts"

const dots: readonly ColorTokenName[] = ["foreground", "indicator", "type-idea", "type-daily"]

interface ThemeSwatchProps {
  readonly themeId: string
  readonly isDark: boolean
}

/** The page of a theme in small, with some of its colours. */
export const ThemeSwatch = ({ themeId, isDark }: ThemeSwatchProps) => {
  // readThemeTokens puts the theme on the root element and computes its styles, so the memo limits
  // this to a changed theme or scheme.
  const colors = useMemo(() => readThemeTokens({ themeId, isDark }).colors, [themeId, isDark])
  return (
    <span
      aria-hidden
      className="ms-auto flex flex-none gap-1 rounded-full px-2 py-1.5 shadow-[inset_0_0_0_1px_var(--color-control)]"
      style={{ background: colors.background }}
    >
      {dots.map(name => (
        <span key={name} className="size-2.5 rounded-full" style={{ background: colors[name] }} />
      ))}
    </span>
  )
}
