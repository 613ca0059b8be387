/*
 * These tests check how typed text becomes a link, how a file link becomes a path again, and which
 * addresses may be opened. Windows paths, Unix paths and finished file addresses go through the
 * same functions. The cases also pin what must be left untouched, such as unusable input and
 * addresses that weren't edited.
 */
import { expect, test } from "vitest"
import {
  escapeMarkdownHref,
  fileLinkProblem,
  filePathOf,
  isOpenableHref,
  linkWindowTarget,
  normalizeEditedLink,
  normalizeLinkInput,
} from "./fileLinks.ts"

test("paths become links to files, and back", () => {
  // Each case holds the typed text, its link and the path read back. Quotes around a path are
  // removed, a drive letter becomes upper case, and a lone percent sign is encoded as %25, while a
  // %20 already in a file address isn't encoded twice.
  const cases: readonly (readonly [string, string, string])[] = [
    [
      "C:\\Users\\me\\My File.pdf",
      "file:///C:/Users/me/My%20File.pdf",
      "C:\\Users\\me\\My File.pdf",
    ],
    ['"c:/a b/50%.txt"', "file:///C:/a%20b/50%25.txt", "C:\\a b\\50%.txt"],
    ["/Users/me/a b#1.txt", "file:///Users/me/a%20b%231.txt", "/Users/me/a b#1.txt"],
    ["file:///C:\\Users\\a b%20c", "file:///C:/Users/a%20b%20c", "C:\\Users\\a b c"],
    ["file://localhost/a b", "file:///a%20b", "/a b"],
    ["file:///a/文件", "file:///a/文件", "/a/文件"],
  ]
  for (const [text, href, path] of cases) {
    const input = normalizeLinkInput(text, "local")
    expect([input.href, input.error, filePathOf(input.href)], text).toEqual([href, null, path])
  }
  // In markup a leading slash doesn't make a file path, but a drive letter still does.
  expect(normalizeLinkInput("/a/b", "markup").href).toBe("/a/b")
  expect(normalizeLinkInput("C:\\a", "markup").fromPath).toBe(true)
  // A double slash, a null character, half a surrogate pair and a bare domain aren't taken for
  // paths. They come back unchanged and without an error.
  const unusable = ["//server/share", "/a\u0000b", "/a\ud800", "example.com"]
  for (const text of unusable) {
    expect(normalizeLinkInput(text, "local")).toEqual({ href: text, error: null, fromPath: false })
  }
  expect(fileLinkProblem("file://server/share")).toBe("fileLinks.otherComputer")
  expect(normalizeLinkInput("file://", "local").error).toBe("fileLinks.badAddress")
})

test("an address that was not edited stays as it is stored", () => {
  // %2D is an escaped hyphen, so the path reads a-b. Encoding that path afresh would give a
  // different address, which is why the stored one must be kept.
  const stored = "file:///C:/a%2Db"
  expect(normalizeEditedLink(" C:\\a-b ", stored).href).toBe(stored)
  // The space at the end belongs to the file name here, so trimming must not make the text look
  // edited.
  expect(normalizeEditedLink("/a ", "file:///a%20").href).toBe("file:///a%20")
  expect(normalizeEditedLink("C:\\a-c", stored).href).toBe("file:///C:/a-c")
  expect(escapeMarkdownHref("a(b)\\")).toBe("a\\(b\\)\\\\")
})

test("only harmless addresses are links", () => {
  const open = [
    "https://e.com",
    "HTTP://e.com",
    "mailto:a@e.com",
    "tel:1",
    "file:///C:/a",
    "morvi-os://o/1",
    "things:///add",
  ]
  // Case, line breaks, control characters and leading spaces must not hide a scheme. Relative
  // addresses, a mailto without a recipient and null are refused too.
  const refused = [
    "javascript:alert(1)",
    "javascript://%0aalert(1)",
    "JaVa\nScript:alert(1)",
    " javascript:alert(1)",
    "\u0001javascript://x",
    "data:text/html,x",
    "vbscript://x",
    "blob:https://e.com/1",
    "view-source:https://e.com",
    "file://server/share",
    " file:///a",
    "ms-msdt:/id",
    "/o/1",
    "example.com",
    "mailto:",
    "",
    null,
  ]
  // Filtering for the wrong answers makes a failure list the addresses concerned.
  expect(open.filter(href => !isOpenableHref(href))).toEqual([])
  expect(refused.filter(isOpenableHref)).toEqual([])
  // Exactly two of the seven open in a new window.
  expect(open.map(linkWindowTarget).filter(target => target === "_blank")).toHaveLength(2)
})
