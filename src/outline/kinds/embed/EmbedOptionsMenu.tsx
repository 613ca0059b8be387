/*
 * Lets the user switch an embedded note between card and expanded text. The choices are separate
 * from the button that opens them, so another menu can show the same rows. They report the
 * selection through a callback, and the menu here turns it into a change of the block in the
 * current pane.
 */
import { Ellipsis } from "lucide-react"
import { translate } from "#model/i18n/translate.ts"
import type { EmbedDisplay } from "#model/kinds/embedDisplay.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import {
  Menu,
  MenuContent,
  MenuLabel,
  MenuRadioGroup,
  MenuRadioItem,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"
import { useOutlineContext } from "../../state/outlineContext.ts"

interface EmbedDisplayChoicesProps {
  readonly display: EmbedDisplay
  /**
   * When false, the expanded choice stays visible but disabled, and a hint below it gives the
   * reason.
   */
  readonly isExpandable: boolean
  readonly onSelect: (display: EmbedDisplay) => void
}

/** The choices as rows of a menu. */
export const EmbedDisplayChoices = ({
  display,
  isExpandable,
  onSelect,
}: EmbedDisplayChoicesProps) => (
  <>
    <MenuRadioGroup value={display} onValueChange={value => onSelect(value as EmbedDisplay)}>
      <MenuRadioItem value="card">{translate("embed.card")}</MenuRadioItem>
      <MenuRadioItem value="expanded" disabled={!isExpandable}>
        {translate("embed.expanded")}
      </MenuRadioItem>
    </MenuRadioGroup>
    {!isExpandable && (
      <p className="px-2.5 pt-0.5 pb-1.5 text-xs text-muted-foreground">
        {translate("embed.nestedHint")}
      </p>
    )}
  </>
)

/**
 * The callback is left out because the menu supplies its own, built from the block's id.
 */
type EmbedOptionsMenuProps = Omit<EmbedDisplayChoicesProps, "onSelect"> & {
  readonly blockId: string
}

export const EmbedOptionsMenu = ({ blockId, ...choices }: EmbedOptionsMenuProps) => {
  // The pane goes along with the dispatched change, so the change is tied to the pane in which the
  // user made it.
  const { pane } = useOutlineContext()
  return (
    <Menu>
      <MenuTrigger asChild>
        <IconButton size="sm" label={translate("embed.options")}>
          <Ellipsis aria-hidden />
        </IconButton>
      </MenuTrigger>
      <MenuContent align="end">
        <MenuLabel>{translate("blockMenu.displayAs")}</MenuLabel>
        <EmbedDisplayChoices
          {...choices}
          onSelect={display =>
            dispatch({ type: "setEmbedDisplay", id: blockId, display }, undefined, pane)
          }
        />
      </MenuContent>
    </Menu>
  )
}
