import { calloutOf } from "#model/kinds/calloutsAndTabs.ts"
import type { RowKind } from "../rowKind.ts"
import { TextBox } from "../TextBox.tsx"
import { CalloutIcon } from "./CalloutIcon.tsx"
import "./callout.css"

export const callout: RowKind = {
  layout: { row: "row-boxed", marker: "h-9", text: "row-box row-callout", height: 44, line: 24 },
  body: row => {
    const { props } = row.block
    const type = calloutOf(props)
    return (
      <TextBox
        row={row}
        data-callout={type}
        before={<CalloutIcon id={row.id} pane={row.pane} type={type} icon={props?.icon} />}
      />
    )
  },
  hasHandle: true,
}
