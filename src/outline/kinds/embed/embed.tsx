/*
 * Registers the row for embedded notes, whose content is loaded when first needed, inside a text
 * box that handles presses around it.
 */
import { embedDisplayOf } from "#model/kinds/embedDisplay.ts"
import { startEditingAt } from "../../pane/startEditing.ts"
import { lazyPart } from "../lazyPart.tsx"
import { plainLayout, type RowKind } from "../rowKind.ts"
import { TextBox } from "../TextBox.tsx"
import "./embed.css"

const embeddedNote = lazyPart(async () => (await import("./EmbedBlock.tsx")).EmbedBlock)

export const embed: RowKind = {
  layout: { ...plainLayout, marker: "h-12" },
  body: row => (
    <TextBox
      row={row}
      lang={null}
      className="embed-box"
      onMouseDown={event => {
        // Presses on buttons or in the expanded text keep their own effect; others start editing
        // this row.
        const isOwnPress = (event.target as Element).closest("button, .embed-body")
        if (!isOwnPress) startEditingAt(row.pane, row.id, event)
      }}
    >
      {embeddedNote(row)}
    </TextBox>
  ),
  // Estimates in pixels, by display.
  height: ({ props }) => (embedDisplayOf(props) === "expanded" ? 260 : 80),
}
