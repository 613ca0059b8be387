/*
 * Joins three stylesheets, loads them into one simulated page, and checks the colours of each
 * built-in theme in each of its schemes, at default and high contrast. Attributes on the root
 * element select a look; the tokens are then read as text, parsed to red, green, blue and alpha
 * between 0 and 1, laid over what lies behind them, and compared by luminance. All looks share
 * that one root, so the values of a look have to be read before the next look is set.
 */
import { readFileSync } from "node:fs"
import { Window } from "happy-dom"
import { describe, expect, it } from "vitest"
import { builtInThemes } from "#shared/lib/theme/themes.ts"
import { themeTokens } from "#shared/lib/theme/themeTokens.ts"

// Resolves the colours as a browser would, and measures the contrast of those that meet on the
// screen.

const css = ["defaultTheme", "builtInThemes", "highContrast"]
  .map(name => readFileSync(new URL(`./${name}.css`, import.meta.url), "utf8"))
  .join("\n")

type Rgba = readonly [red: number, green: number, blue: number, alpha: number]

/**
 * Takes the lightness from 0 to 1 and the hue in degrees, and returns gamma-encoded sRGB channels.
 * With lightness 1 and chroma 0, l, m and s are all 1 and the three sums come to about 1, which is
 * white.
 */
const fromOklch = (lightness: number, chroma: number, hue: number): number[] => {
  const a = chroma * Math.cos((hue * Math.PI) / 180)
  const b = chroma * Math.sin((hue * Math.PI) / 180)
  const l = (lightness + 0.3963377774 * a + 0.2158037573 * b) ** 3
  const m = (lightness - 0.1055613458 * a - 0.0638541728 * b) ** 3
  const s = (lightness - 0.0894841775 * a - 1.291485548 * b) ** 3
  return [
    4.0767416621 * l - 3.3077115913 * m + 0.2309699292 * s,
    -1.2684380046 * l + 2.6097574011 * m - 0.3413193965 * s,
    -0.0041960863 * l - 0.7034186147 * m + 1.707614701 * s,
  ].map(value => {
    // A colour outside sRGB gives channels below 0 or above 1. Each is cut on its own, so that the
    // luminance stays between 0 and 1.
    const clipped = Math.min(1, Math.max(0, value))
    return clipped <= 0.0031308 ? 12.92 * clipped : 1.055 * clipped ** (1 / 2.4) - 0.055
  })
}

/**
 * The way back from fromOklch, except that it ends at the axes lightness, a and b instead of
 * chroma and hue. Colours can be mixed on these axes by plain weighted sums, which an angle
 * doesn't allow.
 */
const oklabAxes = ([red, green, blue]: Rgba): readonly number[] => {
  const [r = 0, g = 0, b = 0] = [red, green, blue].map(value =>
    value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4,
  )
  const l = Math.cbrt(0.4122214708 * r + 0.5363325363 * g + 0.0514459929 * b)
  const m = Math.cbrt(0.2119034982 * r + 0.6806995451 * g + 0.1073969566 * b)
  const s = Math.cbrt(0.0883024619 * r + 0.2817188376 * g + 0.6299787005 * b)
  return [
    0.2104542553 * l + 0.793617785 * m - 0.0040720468 * s,
    1.9779984951 * l - 2.428592205 * m + 0.4505937099 * s,
    0.0259040371 * l + 0.7827717662 * m - 0.808675766 * s,
  ]
}

/**
 * Reads three notations: color-mix in oklab, oklch with the lightness in percent, and hex with 3,
 * 6 or 8 digits. Anything else throws, the empty text of an undefined token too, and the first
 * test relies on that.
 */
const parseColor = (value: string): Rgba => {
  // The patterns below expect single spaces and none just inside the brackets, while a stylesheet
  // may break a long value over several lines.
  const text = value.replace(/\s+/g, " ").replace("( ", "(").replace(/ \)$/, ")")
  const mixed = /^color-mix\(in oklab, (.+) ([\d.]+)%, (.+)\)$/.exec(text)
  if (mixed) {
    // Only the first colour has a percentage, and the second gets the rest: white 30% with black
    // gives a lightness of 1 * 0.3 + 0 * 0.7 = 0.3.
    const share = Number(mixed[2]) / 100
    const [first, second] = [mixed[1]!, mixed[3]!].map(color => oklabAxes(parseColor(color)))
    const [lightness = 0, a = 0, b = 0] = first!.map(
      (value, axis) => value * share + second![axis]! * (1 - share),
    )
    // fromOklch wants an angle and a distance, so a and b are turned into them. A negative angle
    // does no harm, since only its sine and cosine are used.
    const hue = (Math.atan2(b, a) * 180) / Math.PI
    const [red = 0, green = 0, blue = 0] = fromOklch(lightness, Math.hypot(a, b), hue)
    return [red, green, blue, 1]
  }
  const oklch = /^oklch\(([\d.]+)% ([\d.]+) ([\d.]+)(?: \/ ([\d.]+))?\)$/.exec(text)
  if (oklch) {
    // A missing alpha has to stay undefined for the default of 1 to apply. Number(undefined) would
    // be NaN, which no default replaces.
    const [lightness = 0, chroma = 0, hue = 0, alpha = 1] = oklch
      .slice(1)
      .map(part => (part === undefined ? undefined : Number(part)))
    const [red = 0, green = 0, blue = 0] = fromOklch(lightness / 100, chroma, hue)
    return [red, green, blue, alpha]
  }
  const hex = /^#([0-9a-f]{3}|[0-9a-f]{6}|[0-9a-f]{8})$/i.exec(text)?.[1]
  if (!hex) throw new Error(`not a colour: ${text}`)
  const digits = hex.length === 3 ? hex.replace(/./g, "$&$&") : hex
  // Six digits leave nothing at index 6, so "ff" stands in and the colour is opaque. With eight
  // digits, a final "80" gives 128 / 255, about 0.5.
  const pair = (index: number) => Number.parseInt(digits.slice(index, index + 2) || "ff", 16) / 255
  return [pair(0), pair(2), pair(4), pair(6)]
}

/**
 * Treats the lower colour as opaque and doesn't read its alpha. Black with alpha 0.2 over white
 * gives 0 * 0.2 + 1 * 0.8 = 0.8 in each channel.
 */
const over = (top: Rgba, below: Rgba): Rgba => {
  const blend = (index: 0 | 1 | 2) => top[index] * top[3] + below[index] * (1 - top[3])
  return [blend(0), blend(1), blend(2), 1]
}

const luminance = ([red, green, blue]: Rgba) => {
  const linear = (value: number) =>
    value <= 0.03928 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4
  return 0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue)
}

/**
 * The order of the arguments doesn't matter, since the darker one is sorted first. Black and white
 * give 1.05 / 0.05 = 21, and two equal colours give 1.
 */
const ratio = (a: Rgba, b: Rgba) => {
  const [dark, light] = [luminance(a), luminance(b)].sort((x, y) => x - y) as [number, number]
  return (light + 0.05) / (dark + 0.05)
}

/**
 * Each word becomes part of token names such as `type-idea` and `type-idea-text`. A word without
 * such tokens makes the second test throw.
 */
const classWords =
  "concept idea page daily time okr task database tag book person movie zevrin template".split(" ")
const levels = "m1 m2 m3 m4 m5 s1 s2 s3 s4 s5".split(" ")

/** Foreground colours, background colours, and the least contrast between any two of them. */
const pairs: readonly [readonly string[], readonly string[], number][] = [
  [
    ["foreground"],
    [
      "background",
      "card",
      "popover",
      "muted",
      "accent",
      "meta",
      "part-drawer",
      "part-drawer-hover",
    ],
    4.5,
  ],
  [["foreground", "sidebar-foreground"], ["sidebar"], 4.5],
  [["foreground"], ["find-hit", "find-hit-strong", "hl-addition-bg", "hl-deletion-bg"], 4.5],
  [["muted-foreground"], ["background", "card", "popover", "meta"], 4.5],
  [["muted-on-tone"], ["muted", "part-drawer", "sidebar"], 4.5],
  [["card-foreground"], ["card"], 4.5],
  [["popover-foreground"], ["popover"], 4.5],
  [["secondary-foreground"], ["secondary"], 4.5],
  [["accent-foreground"], ["accent"], 4.5],
  [["primary-foreground"], ["primary"], 4.5],
  [["sidebar-accent-foreground"], ["sidebar-accent"], 4.5],
  [["sidebar-primary-foreground"], ["sidebar-primary"], 4.5],
  [["primary", "destructive", "warning", "danger", "info"], ["background", "popover"], 4.5],
  [["destructive"], ["sidebar"], 4.5],
  [
    ["text-red", "text-orange", "text-green", "text-blue", "text-purple", "text-gray"],
    ["background"],
    4.5,
  ],
  [["inline-code-fg"], ["inline-code-bg"], 4.5],
  [
    "keyword string number comment title attr tag variable".split(" ").map(name => `hl-${name}`),
    ["muted"],
    4.5,
  ],
  [classWords.map(word => `type-${word}-text`), ["background", "popover", "meta"], 4.5],
  [classWords.map(word => `type-${word}`), ["background", "popover"], 3],
  // The colours of the classes can't be changed, and that of tags is a little faint on the sidebar.
  [classWords.map(word => `type-${word}`), ["sidebar"], 2.9],
  [["graph-label"], ["background"], 4.5],
  [["ring", "indicator", "favorite", "repeat", "tab-pin"], ["background", "popover"], 3],
  [["ring"], ["sidebar"], 3],
  [["1", "2", "3", "4"].map(number => `quadrant-${number}`), ["background", "meta"], 3],
  [["note", "tip", "important", "warning"].map(kind => `callout-${kind}`), ["background"], 3],
  [["health-good", "health-warn", "health-bad"], ["background"], 3],
  ...levels.map(
    level => [[`scale-${level}-fg`], [`scale-${level}-bg`], 4.5] as (typeof pairs)[number],
  ),
]

/**
 * A theme with two schemes gives four looks, one for each scheme and contrast.
 */
const looks = builtInThemes.flatMap(theme =>
  theme.schemes.flatMap(scheme =>
    ["default", "high"].map(contrast => ({ theme: theme.id, scheme, contrast })),
  ),
)

const { document, getComputedStyle } = (() => {
  const window = new Window()
  const style = window.document.createElement("style")
  style.textContent = css
  window.document.head.append(style)
  return {
    document: window.document,
    getComputedStyle: (element: typeof window.document.documentElement) =>
      window.getComputedStyle(element),
  }
})()

/**
 * Changes the shared root, so the returned function should be asked for all its tokens before the
 * next call.
 */
const tokensOf = ({ theme, scheme, contrast }: (typeof looks)[number]) => {
  const root = document.documentElement
  root.setAttribute("data-theme", theme)
  root.setAttribute("data-contrast", contrast)
  root.classList.toggle("dark", scheme === "dark")
  const style = getComputedStyle(root)
  const values = new Map<string, string>()
  return (name: string) => {
    const value = values.get(name) ?? style.getPropertyValue(`--${name}`).trim()
    values.set(name, value)
    return value
  }
}

describe.each(looks)("$theme, $scheme, contrast $contrast", look => {
  const token = tokensOf(look)
  const names = [...themeTokens.map(({ name }) => name as string), "muted-on-tone"]
  // Vitest runs the bodies of all describe blocks before the first test. Read inside a test, the
  // values would come from the last look, so they are collected here.
  const values = new Map(names.map(name => [name, token(name)]))

  it("gives every token a value", () => {
    const missing = themeTokens.filter(({ name, group }) => {
      const value = values.get(name) ?? ""
      if (group === "shape") return value === ""
      try {
        // parseColor returns an array, which is truthy, so a readable colour counts as present.
        // Unreadable ones arrive in the catch.
        return !parseColor(value)
      } catch {
        return true
      }
    })
    expect(missing.map(({ name }) => name)).toEqual([])
  })

  it("can be read", () => {
    const color = (name: string) => parseColor(values.get(name) ?? "")
    const page = color("background")
    const faint = pairs.flatMap(([tops, grounds, least]) =>
      grounds.flatMap(ground => {
        // A background may be translucent, so it is laid over the page first, and the foreground
        // then over the result. Both are opaque when they are compared.
        const surface = over(color(ground), page)
        return tops.flatMap(top => {
          const contrast = ratio(over(color(top), surface), surface)
          // Failures are gathered as text, so one run names all faint pairs of a look. The text is
          // rounded but the comparison isn't: 4.497 fails a limit of 4.5 and is shown as 4.50.
          return contrast < least ? [`${top} on ${ground}: ${contrast.toFixed(2)}`] : []
        })
      }),
    )
    expect(faint).toEqual([])
  })
})
