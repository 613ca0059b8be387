/*
 * Checks which files are refused and with which error, then takes one theme through reading,
 * writing, reading again and CSS. The base colours are handed in, so neither test needs a page or
 * a stylesheet.
 */
import { expect, test } from "vitest"
import { parseThemeFile, toThemeFile, uniqueThemeName, userThemeCss } from "./themeFile.ts"

const base = () => ({ background: "#ffffff", foreground: "#000000" })

/**
 * Valid until change replaces a field. JSON.stringify leaves out undefined values, so themeApi:
 * undefined makes a file without that field.
 */
const file = (change: object = {}) =>
  JSON.stringify({ kind: "plenk-os-theme", themeApi: 1, scheme: "light", ...change })

test.each([
  ["no json", "json"],
  ["[]", "kind"],
  [file({ kind: "x" }), "kind"],
  [file({ themeApi: 2 }), "version"],
  [file({ themeApi: undefined }), "version"],
  [file({ scheme: "sepia" }), "values"],
  [file({ colors: { background: "#fff" } }), "values"],
  [file({ colors: { background: "red;} body{display:none" } }), "values"],
  [file({ fonts: { sans: "comic" } }), "values"],
  [file({ radius: 0.5 }), "values"],
])("a theme file is refused for a reason: %s", (text, error) => {
  expect(parseThemeFile(text, base)).toEqual({ ok: false, error })
})

test("a theme comes back from its file, and gaps are filled from the usual colours", () => {
  const read = parseThemeFile(
    file({ themeApi: 0, name: " Ink ", colors: { background: "#FAFAFA", nonsense: 1 } }),
    base,
  )
  // The file names no radius, so the default 0.625 appears. The name loses its spaces, the colour
  // becomes lower case, and the unknown token is ignored instead of refused.
  expect(read).toMatchObject({
    ok: true,
    theme: { name: "Ink", radius: 0.625, colors: { background: "#fafafa", foreground: "#000000" } },
  })
  if (!read.ok) return
  expect(parseThemeFile(JSON.stringify(toThemeFile(read.theme)), base)).toEqual(read)
  const css = userThemeCss({ ...read.theme, id: "abc" })
  expect(css).toContain(":root[data-theme='user-abc']")
  expect(css).toContain("--background: #fafafa;")
  expect(uniqueThemeName("Ink", ["Ink", "Ink 2"])).toBe("Ink 3")
})
