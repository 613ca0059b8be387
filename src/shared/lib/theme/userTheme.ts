import { contrastRatio, isHexColor, mixColors, parseHexColor, withAlpha } from "./hexColor.ts"
import type { ColorScheme } from "./themes.ts"
import { type ColorTokenName, isColorToken, isKeyToken } from "./themeTokens.ts"

const emoji = "'Noto Color Emoji'"
const greekAndChinese = "'Greek Letters', var(--font-zh)"
const monoSystem = "ui-monospace, SFMono-Regular, Menlo"
const serif = `Georgia, 'Songti SC', 'STSong', ${emoji}, serif`

/** What a theme may choose for each font, and the font stack behind each choice. */
export const themeFontStacks = {
  sans: {
    default: `var(--font-latin-ui), ${greekAndChinese}, ${emoji}, sans-serif`,
    serif,
    terminal: `'Share Tech Mono', ${greekAndChinese}, ${emoji}, monospace`,
  },
  heading: {
    same: "var(--app-font-sans)",
    serif,
    pixel: `'VT323', ${greekAndChinese}, ${emoji}, monospace`,
  },
  mono: {
    default: `${monoSystem}, Monaco, Consolas, 'Liberation Mono', 'Courier New', ${emoji}, monospace`,
    terminal: `'Share Tech Mono', ${monoSystem}, ${emoji}, monospace`,
  },
} as const

export type FontSlot = keyof typeof themeFontStacks
export type FontId<Slot extends FontSlot> = keyof (typeof themeFontStacks)[Slot] & string
export type ThemeFonts = { readonly [Slot in FontSlot]: FontId<Slot> }

export const fontSlots = ["sans", "heading", "mono"] as const satisfies readonly FontSlot[]

export const defaultThemeFonts: ThemeFonts = { sans: "default", heading: "same", mono: "default" }

export const isFontId = <Slot extends FontSlot>(slot: Slot, id: unknown): id is FontId<Slot> =>
  typeof id === "string" && Object.hasOwn(themeFontStacks[slot], id)

/** The font stack of a choice. An unknown id gets the slot's default. */
export const fontStack = (slot: FontSlot, id: unknown): string => {
  const stacks: Readonly<Record<string, string>> = themeFontStacks[slot]
  return stacks[isFontId(slot, id) ? id : defaultThemeFonts[slot]] ?? ""
}

/** Whether the theme changes fonts of the notes. The monospace font only changes code. */
export const hasOwnFonts = (fonts: ThemeFonts): boolean =>
  fonts.sans !== "default" || fonts.heading !== "same"

const normalStack = (stack: string) =>
  stack.replace(/["']/g, "").replace(/\s+/g, " ").trim().toLowerCase()

const firstFamily = (stack: string) => normalStack(stack).split(",")[0]

/** The choice that belongs to a font stack, as the browser reports it. */
export const fontIdFromStack = <Slot extends FontSlot>(slot: Slot, stack: string): FontId<Slot> => {
  const family = firstFamily(stack)
  const sameAsText =
    slot === "heading" &&
    (normalStack(stack) === normalStack(themeFontStacks.heading.same) ||
      family === "geist variable")
  const ids = Object.keys(themeFontStacks[slot])
  const found = sameAsText ? "same" : ids.find(id => firstFamily(fontStack(slot, id)) === family)
  return (found ?? defaultThemeFonts[slot]) as FontId<Slot>
}

/** Corner radii that a theme may choose, in rem. */
export const radiusSteps = [0, 0.25, 0.625, 1] as const
export type ThemeRadius = (typeof radiusSteps)[number]
export const defaultRadius: ThemeRadius = 0.625

/** The nearest radius. Between two equally near ones, the smaller. */
export const nearestRadius = (value: number): ThemeRadius =>
  radiusSteps.reduce((best, step) =>
    Math.abs(step - value) < Math.abs(best - value) ? step : best,
  )

export type ThemeColors = Readonly<Partial<Record<ColorTokenName, string>>>

/** A theme that the user made. It has one scheme and a value for every colour token. */
export interface UserTheme {
  readonly id: string
  readonly name: string
  readonly scheme: ColorScheme
  readonly colors: ThemeColors
  readonly fonts: ThemeFonts
  readonly radius: ThemeRadius
  /** The tokens that the user set directly. Other tokens no longer change them. */
  readonly edited: readonly ColorTokenName[]
}

interface TokenDerivation {
  readonly target: ColorTokenName
  readonly sources: readonly ColorTokenName[]
  readonly make: (colors: ThemeColors) => string | undefined
}

const copies = (source: ColorTokenName, ...targets: ColorTokenName[]): TokenDerivation[] =>
  targets.map(target => ({ target, sources: [source], make: colors => colors[source] }))

/** A surface colour with a little of the text colour in it. */
const tint = (
  target: ColorTokenName,
  surface: "background" | "sidebar",
  weight: number,
): TokenDerivation => ({
  target,
  sources: ["foreground", surface],
  make: colors => mixColors(colors.foreground, colors[surface], weight),
})

const readableOnPrimary = (colors: ThemeColors): string | undefined =>
  contrastRatio(colors.primary, colors.background) >=
  contrastRatio(colors.primary, colors.foreground)
    ? colors.background
    : colors.foreground

const onPrimary = (target: ColorTokenName): TokenDerivation => ({
  target,
  sources: ["primary", "background", "foreground"],
  make: readableOnPrimary,
})

/** The order matters: a derived token may be the source of a later one. */
const tokenDerivations: readonly TokenDerivation[] = [
  ...copies("background", "card", "popover"),
  ...copies(
    "foreground",
    "card-foreground",
    "popover-foreground",
    "secondary-foreground",
    "accent-foreground",
    "sidebar-foreground",
    "sidebar-accent-foreground",
    "hl-variable",
  ),
  tint("muted", "background", 0.05),
  ...copies("muted", "secondary", "inline-code-bg"),
  tint("meta", "background", 0.04),
  tint("part-drawer", "background", 0.03),
  tint("part-drawer-hover", "background", 0.06),
  tint("sidebar-accent", "sidebar", 0.08),
  ...copies("border", "input", "sidebar-border", "graph-edge", "graph-label-dim"),
  ...copies("primary", "ring", "sidebar-ring", "sidebar-primary", "indicator", "info", "repeat"),
  onPrimary("primary-foreground"),
  onPrimary("sidebar-primary-foreground"),
  ...copies("danger", "destructive", "tab-pin", "quadrant-1"),
  ...copies("warning", "favorite", "quadrant-2", "callout-warning", "graph-focus"),
  ...copies(
    "muted-foreground",
    "quadrant-4",
    "text-gray",
    "hl-comment",
    "graph-label",
    "graph-edge-near",
  ),
  {
    target: "find-hit-strong",
    sources: ["find-hit"],
    make: colors => {
      const [, , , alpha] = parseHexColor(colors["find-hit"])
      return withAlpha(colors["find-hit"], alpha * 1.5)
    },
  },
]

/** Sets one colour, and then all tokens that are derived from it. */
export const editThemeToken = (theme: UserTheme, token: string, value: unknown): UserTheme => {
  if (!isHexColor(value) || !isColorToken(token)) return theme
  const colors: Partial<Record<ColorTokenName, string>> = {
    ...theme.colors,
    [token]: value.toLowerCase(),
  }
  const edited =
    isKeyToken(token) || theme.edited.includes(token) ? theme.edited : [...theme.edited, token]
  const changed = new Set<ColorTokenName>([token])
  for (const { target, sources, make } of tokenDerivations) {
    if (edited.includes(target) || !sources.some(source => changed.has(source))) continue
    const derived = make(colors)
    if (derived === undefined) continue
    colors[target] = derived
    changed.add(target)
  }
  return { ...theme, colors, edited }
}

interface ContrastRequirement {
  readonly fg: ColorTokenName
  readonly bg: ColorTokenName
  readonly min: number
}

const contrastRequirements: readonly ContrastRequirement[] = [
  { fg: "foreground", bg: "background", min: 4.5 },
  { fg: "muted-foreground", bg: "background", min: 4.5 },
  { fg: "foreground", bg: "sidebar", min: 4.5 },
  { fg: "primary", bg: "background", min: 3 },
]

interface ContrastIssue extends ContrastRequirement {
  readonly ratio: number
}

export const themeContrastIssues = ({ colors }: UserTheme): ContrastIssue[] =>
  contrastRequirements
    .map(pair => ({ ...pair, ratio: contrastRatio(colors[pair.fg], colors[pair.bg]) }))
    .filter(({ ratio, min }) => ratio < min)
