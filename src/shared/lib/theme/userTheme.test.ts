/*
 * Checks the theme modules together, without a page: the token table, colour arithmetic, derived
 * tokens, contrast checks, font and radius lookup, and the choice between light and dark. The
 * tests share one user theme, which is never changed, because editThemeToken returns a new object
 * or the same one.
 */
import { expect, test } from "vitest"
import { contrastRatio, formatHexColor, isHexColor, mixColors, parseHexColor } from "./hexColor.ts"
import { appearanceFor, isDarkFor, themeById, validBuiltInThemeId } from "./themes.ts"
import { colorTokenNames, keyTokenNames, themeTokens } from "./themeTokens.ts"
import {
  defaultThemeFonts,
  editThemeToken,
  fontIdFromStack,
  hasOwnFonts,
  nearestRadius,
  themeContrastIssues,
  type UserTheme,
} from "./userTheme.ts"

/**
 * Every colour is the same grey except three, so a token that was derived from black or white
 * stands out. `edited` is empty, so no derivation is held back.
 */
const theme: UserTheme = {
  id: "a",
  name: "Mine",
  scheme: "light",
  colors: {
    ...Object.fromEntries(colorTokenNames.map(name => [name, "#808080"])),
    background: "#ffffff",
    foreground: "#000000",
    sidebar: "#ffffff",
  },
  fonts: defaultThemeFonts,
  radius: 0.625,
  edited: [],
}

test("the table has 143 tokens, 139 of them colours and ten of them key tokens", () => {
  // The set counts a name once even if it stands in two groups.
  expect(new Set(themeTokens.map(token => token.name)).size).toBe(143)
  expect(colorTokenNames).toHaveLength(139)
  expect(themeTokens.filter(token => token.key)).toHaveLength(keyTokenNames.length)
})

test("colours are read, mixed and compared without regard to what cannot be read", () => {
  expect(
    ["#12345", "#1234567", "123456", "#12345g", "#ABCDEF", "#abcdef80"].map(isHexColor),
  ).toEqual([false, false, false, false, true, true])
  expect(parseHexColor("#12345")).toEqual([0, 0, 0, 1])
  // 254.6 rounds to 255, -3 is clamped to 0, 15.2 rounds to 15, which is 0f, and alpha 0.5 becomes
  // 127.5, rounded to 128, which is 80.
  expect(formatHexColor([254.6, -3, 15.2, 0.5])).toBe("#ff000f80")
  // A quarter of 255 is 63.75, rounded to 64, which is 40 in hex.
  expect(mixColors("#ffffff", "#000000", 0.25)).toBe("#404040")
  expect(contrastRatio("#00000080", "#ffffff")).toBeCloseTo(21)
  expect(contrastRatio("#777777", "#777777")).toBe(1)
})

test("a token takes along what follows from it, except what the user has set", () => {
  const own = editThemeToken(theme, "muted", "#EEEEEE")
  expect(own.edited).toEqual(["muted"])
  expect(own.colors).toMatchObject({ muted: "#eeeeee", secondary: "#eeeeee" })

  // The foreground is a key token, so `edited` stays as it was. The tint for "muted" is skipped as
  // the user set it, and since "muted" didn't change, its copies keep their value as well.
  const { colors, edited } = editThemeToken(own, "foreground", "#102030")
  expect(edited).toEqual(["muted"])
  expect(colors["card-foreground"]).toBe("#102030")
  expect(colors).toMatchObject({
    muted: "#eeeeee",
    secondary: "#eeeeee",
    "inline-code-bg": "#eeeeee",
  })
  expect(colors.meta).toBe(mixColors("#102030", "#ffffff", 0.04))

  // The alpha pair 4d is 77 / 255, about 0.302, and 1.5 times that is 0.453. Rounding to a hex
  // pair moves it slightly, hence the loose comparison.
  const found = editThemeToken(theme, "find-hit", "#fac8004d").colors["find-hit-strong"]
  expect(parseHexColor(found)[3]).toBeCloseTo(0.453, 2)
  // An opaque colour would get alpha 1.5, which is clamped to 1, so no alpha pair is written.
  expect(editThemeToken(theme, "find-hit", "#fac800").colors["find-hit-strong"]).toBe("#fac800")

  for (const value of ["102030", "#123", "#1234567", null])
    expect(editThemeToken(theme, "foreground", value)).toBe(theme)
  expect(editThemeToken(theme, "radius", "#102030")).toBe(theme)
})

test("texts that can hardly be read are reported in order", () => {
  // #aaaaaa on white reaches only about 2.3 of the 4.5 required. The grey primary has about 3.9,
  // which is enough for its minimum of 3.
  const issues = themeContrastIssues(editThemeToken(theme, "muted-foreground", "#aaaaaa"))
  expect(issues.map(({ fg, bg }) => `${fg} on ${bg}`)).toEqual(["muted-foreground on background"])
})

test("a font stack is known by its first family, a radius by its distance", () => {
  expect(fontIdFromStack("sans", `"share tech mono",  monospace`)).toBe("terminal")
  expect(fontIdFromStack("sans", "Comic Sans MS")).toBe("default")
  expect(fontIdFromStack("heading", "'Geist Variable', sans-serif")).toBe("same")
  expect(fontIdFromStack("heading", "var(--app-font-sans)")).toBe("same")
  expect(fontIdFromStack("heading", "VT323")).toBe("pixel")
  expect(hasOwnFonts({ ...defaultThemeFonts, mono: "terminal" })).toBe(false)
  // 0.4375 lies exactly between 0.25 and 0.625, so the smaller step wins.
  expect([0.2, 0.4375, 5].map(nearestRadius)).toEqual([0.25, 0.25, 1])
})

test("a theme with one scheme overrules the colour mode", () => {
  const both = themeById("nord")
  const dark = themeById("matrix")
  expect([isDarkFor(both, "system", true), isDarkFor(both, "light", true)]).toEqual([true, false])
  expect([isDarkFor(dark, "light", false), appearanceFor(dark, "light")]).toEqual([true, "dark"])
  expect(appearanceFor(both, "system")).toBe("system")
  expect(themeById("user-gone").id).toBe("default")
  expect(validBuiltInThemeId("neon")).toBe("default")
})
