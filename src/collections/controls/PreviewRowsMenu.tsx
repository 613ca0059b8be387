/*
 * Offers row counts for an embedded list as radio items and dispatches the chosen one for its
 * block. The radio group works with strings, so an undefined `rows` becomes "" and marks the
 * default item. Choosing that item dispatches null, while a value such as "5" is turned into the
 * number 5.
 */
import { translate } from "#model/i18n/translate.ts"
import { previewRowChoices } from "#model/kinds/embedDisplay.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { MenuLabel, MenuRadioGroup, MenuRadioItem } from "#shared/controls/Menu.tsx"

interface PreviewRowsMenuProps {
  readonly blockId: string
  /**
   * Undefined when the block has no count of its own.
   */
  readonly rows: number | undefined
  readonly pane: string
}

/** How many rows an embedded list shows; a part of its menu. */
export const PreviewRowsMenu = ({ blockId, rows, pane }: PreviewRowsMenuProps) => (
  <>
    <MenuLabel>{translate("query.rows")}</MenuLabel>
    <MenuRadioGroup
      value={String(rows ?? "")}
      onValueChange={value =>
        dispatch(
          { type: "setPreviewRows", id: blockId, rows: value ? Number(value) : null },
          undefined,
          pane,
        )
      }
    >
      <MenuRadioItem value="">{translate("query.rowsDefault")}</MenuRadioItem>
      {previewRowChoices.map(count => (
        <MenuRadioItem key={count} value={String(count)}>
          {translate("query.rowsOption", { count })}
        </MenuRadioItem>
      ))}
    </MenuRadioGroup>
  </>
)
