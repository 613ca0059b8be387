import { expect, test } from "vitest"
import { treeFromSpecs } from "../blocks/blockSpecs.ts"
import { textToContent } from "../content/contentText.ts"
import { firstLineOf } from "./blockContent.ts"

test.each([
  [["table", "divider", undefined, "h2"], 2],
  [["h2", undefined], 0],
  [["table"], 0],
])("one begins to write on the first line that takes a caret: %j", (kinds, index) => {
  const specs = kinds.map((kind, at) => ({
    content: textToContent(String(at)),
    ...(kind && { kind }),
  }))
  const tree = treeFromSpecs(specs, 0)
  expect(tree.blocks.get(firstLineOf(tree)!)!.content).toEqual(specs[index]!.content)
})
