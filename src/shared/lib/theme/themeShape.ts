const emoji = "'Noto Color Emoji'"
const chineseSans = "'PingFang SC', 'Hiragino Sans GB', 'Microsoft YaHei', 'Noto Sans CJK SC'"
const monoSystem = "ui-monospace, SFMono-Regular, Menlo"
const serif = `Georgia, 'Songti SC', 'STSong', ${emoji}, serif`

/** What a theme may choose for each font, and the font stack behind each choice. */
export const themeFontStacks = {
  sans: {
    default: `'Geist Variable', ${chineseSans}, ${emoji}, sans-serif`,
    serif,
    terminal: `'Share Tech Mono', ${chineseSans}, ${emoji}, monospace`,
  },
  heading: {
    same: "var(--app-font-sans)",
    serif,
    pixel: `'VT323', ${chineseSans}, ${emoji}, monospace`,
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

/** The stack of an unknown id is that of the slot's default. */
export const fontStack = (slot: FontSlot, id: unknown): string => {
  const stacks: Readonly<Record<string, string>> = themeFontStacks[slot]
  return stacks[isFontId(slot, id) ? id : defaultThemeFonts[slot]] ?? ""
}

/** The monospace font doesn't count: it changes code only. */
export const hasOwnFonts = (fonts: ThemeFonts): boolean =>
  fonts.sans !== "default" || fonts.heading !== "same"

const normalStack = (stack: string) =>
  stack.replace(/["']/g, "").replace(/\s+/g, " ").trim().toLowerCase()

const firstFamily = (stack: string) => normalStack(stack).split(",")[0]

/** Finds the choice behind a font stack that the browser answered. */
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

/** Of two steps equally near, the smaller. */
export const nearestRadius = (value: number): ThemeRadius =>
  radiusSteps.reduce((best, step) =>
    Math.abs(step - value) < Math.abs(best - value) ? step : best,
  )
