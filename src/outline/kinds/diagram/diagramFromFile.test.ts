/*
 * Checks how parseDrawing reads a drawing from plain JSON and from Markdown, compressed or not,
 * and that other texts give null. One drawing is wrapped in three ways and must give the same
 * result.
 */
import { compressToBase64 } from "lz-string"
import { expect, test, vi } from "vitest"
import { parseDrawing } from "./diagramFromFile.ts"

// The package for drawings runs only in a browser.
vi.mock("./previewSvg.ts", () => ({}))

const dataURL = "data:image/gif;base64,AA"
/**
 * The null element and the file with a web address must both be dropped.
 */
const drawing = JSON.stringify({
  elements: [null, { type: "text", fontFamily: 4 }],
  files: { a: { dataURL }, b: { dataURL: "https://example.com/b.png" } },
})
const parsed = {
  elements: [{ type: "text", fontFamily: 5 }],
  files: { a: { id: "a", mimeType: "image/gif", dataURL } },
}
/**
 * Blank lines after every 40 characters, which must be removed before decompression.
 */
const inLines = compressToBase64(drawing).replace(/(.{40})/g, "$1\n\n")

test.each([
  ["a drawing", "a.excalidraw", drawing, parsed],
  ["compressed", "a.excalidraw.MD", `# x\n\`\`\`compressed-json\n${inLines}\n\`\`\`\n`, parsed],
  ["in Markdown", "a.excalidraw.md", `\`\`\`json\r\n${drawing}\r\n\`\`\``, parsed],
  ["Markdown without a drawing", "a.excalidraw.md", drawing, null],
  ["another JSON file", "a.excalidraw", "{}", null],
  ["no JSON", "a.excalidraw", "nonsense", null],
])("reads files: %s", (_title, name, text, result) =>
  expect(parseDrawing(name, text)).toEqual(result),
)
