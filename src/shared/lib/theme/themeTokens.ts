/** Each class has a colour for its node in the graph, one for icons and chips, one for link text. */
const classWords = [
  "concept",
  "idea",
  "page",
  "daily",
  "time",
  "okr",
  "task",
  "database",
  "tag",
  "book",
  "person",
  "movie",
  "zevrin",
  "template",
] as const

/**
 * Each word gives three names, so "idea" becomes type-idea-node, type-idea and type-idea-text, and
 * the 14 words give 42. Without `as const` the names would widen to string, and ColorTokenName
 * would then accept any text.
 */
const classTokens = classWords.flatMap(
  word => [`type-${word}-node`, `type-${word}`, `type-${word}-text`] as const,
)

/** Maturity and importance, five levels each. */
const scaleLevels = ["m1", "m2", "m3", "m4", "m5", "s1", "s2", "s3", "s4", "s5"] as const
/**
 * Ten levels with two names each give 20 tokens, from scale-m1-bg to scale-s5-fg.
 */
const scaleTokens = scaleLevels.flatMap(
  level => [`scale-${level}-bg`, `scale-${level}-fg`] as const,
)

/** The custom properties of the style sheet that a theme sets, in the order of the theme editor. */
const tokenGroups = {
  surface: [
    "background",
    "card",
    "popover",
    "muted",
    "accent",
    "secondary",
    "meta",
    "part-drawer",
    "part-drawer-hover",
    "border",
    "input",
    "ring",
  ],
  text: [
    "foreground",
    "muted-foreground",
    "card-foreground",
    "popover-foreground",
    "secondary-foreground",
    "accent-foreground",
    "primary",
    "primary-foreground",
  ],
  sidebar: [
    "sidebar",
    "sidebar-foreground",
    "sidebar-primary",
    "sidebar-primary-foreground",
    "sidebar-accent",
    "sidebar-accent-foreground",
    "sidebar-border",
    "sidebar-ring",
  ],
  semantic: [
    "destructive",
    "warning",
    "danger",
    "find-hit",
    "info",
    "indicator",
    "favorite",
    "repeat",
    "quadrant-1",
    "quadrant-2",
    "quadrant-3",
    "quadrant-4",
    "find-hit-strong",
    "tab-pin",
    "callout-note",
    "callout-tip",
    "callout-important",
    "callout-warning",
  ],
  type: [...classTokens, "type-idea-border"],
  textColor: ["text-red", "text-orange", "text-green", "text-blue", "text-purple", "text-gray"],
  code: [
    "inline-code-fg",
    "inline-code-bg",
    "hl-keyword",
    "hl-string",
    "hl-number",
    "hl-comment",
    "hl-title",
    "hl-attr",
    "hl-tag",
    "hl-variable",
    "hl-addition-bg",
    "hl-deletion-bg",
  ],
  graph: ["graph-label", "graph-label-dim", "graph-edge", "graph-edge-near", "graph-focus"],
  chip: scaleTokens,
  health: [
    "health-good",
    "health-good-bg",
    "health-warn",
    "health-warn-bg",
    "health-bad",
    "health-bad-bg",
    "health-track",
  ],
  shape: ["radius", "app-font-sans", "app-font-heading", "app-font-mono"],
} as const

export type ThemeTokenGroup = keyof typeof tokenGroups
/**
 * The shape group is left out because its radius and font stacks are not colours, so a table keyed
 * by this type has no place for them.
 */
export type ColorTokenName = (typeof tokenGroups)[Exclude<ThemeTokenGroup, "shape">][number]
type ThemeTokenName = ColorTokenName | (typeof tokenGroups)["shape"][number]

interface ThemeToken {
  /** The custom property without its two leading hyphens. */
  readonly name: ThemeTokenName
  readonly group: ThemeTokenGroup
  /** Key tokens head the theme editor; others follow from them until the user sets them. */
  readonly key: boolean
}

/**
 * No derivation in userTheme.ts has one of these as its target, and editThemeToken relies on that:
 * it doesn't record key tokens in `edited`. A derived token added here would be overwritten at the
 * next edit of its source.
 */
export const keyTokenNames = [
  "background",
  "sidebar",
  "foreground",
  "muted-foreground",
  "border",
  "primary",
  "accent",
  "warning",
  "danger",
  "find-hit",
] as const satisfies readonly ColorTokenName[]

const keyTokens: ReadonlySet<string> = new Set(keyTokenNames)

export const isKeyToken = (name: string): boolean => keyTokens.has(name)

/**
 * Object.keys keeps the order in which the groups are written, so this list has the order of the
 * editor. The cast is needed because Object.keys answers with plain strings.
 */
export const themeTokens: readonly ThemeToken[] = (
  Object.keys(tokenGroups) as ThemeTokenGroup[]
).flatMap(group => tokenGroups[group].map(name => ({ name, group, key: isKeyToken(name) })))

/**
 * The filter on `group` doesn't narrow the type of `name`, hence the cast. Of 143 tokens the four
 * shape tokens drop out, which leaves 139.
 */
export const colorTokenNames = themeTokens
  .filter(token => token.group !== "shape")
  .map(token => token.name as ColorTokenName)

const colorTokens: ReadonlySet<string> = new Set(colorTokenNames)

/**
 * Shape tokens fail here too: "radius" gives false, so editThemeToken returns the theme unchanged
 * for it.
 */
export const isColorToken = (name: unknown): name is ColorTokenName =>
  typeof name === "string" && colorTokens.has(name)
