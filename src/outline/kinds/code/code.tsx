import { contentPlainText } from "#model/content/contentText.ts"
import type { RowKind } from "../rowKind.ts"
import { TextBox } from "../TextBox.tsx"
import "./code.css"

export const code: RowKind = {
  layout: { row: "row-boxed", marker: "h-9.5", text: "row-box row-code", height: 46, line: 21 },
  body: row => (
    <TextBox row={row} lang={null}>
      <pre>{contentPlainText(row.block.content)}</pre>
    </TextBox>
  ),
  hasHandle: true,
}
