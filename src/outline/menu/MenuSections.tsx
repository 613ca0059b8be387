/** The entries of a block's menu that are more than an item or a list of choices. */
import { objectTitleOrMissing } from "#editor/content/linkLooks.ts"
import { contentDisplayText } from "#model/content/contentText.ts"
import { translate } from "#model/i18n/translate.ts"
import { embedDisplayOf } from "#model/kinds/embedDisplay.ts"
import { setEditing } from "#model/store/outlineStore.ts"
import { MenuSeparator, MenuSub, MenuSubContent, MenuSubTrigger } from "#shared/controls/Menu.tsx"
import { EmbedDisplayChoices } from "../kinds/embed/EmbedOptionsMenu.tsx"
import { blockActions } from "../state/blockRegistries.ts"
import { openDiagramEditor } from "../state/diagramTarget.ts"
import type { BlockMenuSectionProps } from "./menuEntries.tsx"

/**
 * The separator belongs to the section, so without block actions neither the line nor the items
 * are drawn. A note that is missing or in the trash gives an empty `noteTitle`.
 */
export const DiagramMenuSection = ({ context }: BlockMenuSectionProps) => {
  if (!blockActions) return null
  const { DiagramItems } = blockActions
  const { id, block, view, object } = context
  const { objectId, part } = view
  return (
    <>
      <MenuSeparator />
      <DiagramItems
        props={block.props}
        names={{
          caption: contentDisplayText(block.content, objectTitleOrMissing),
          noteTitle: object?.title ?? "",
          fallback: translate("diagram.name"),
        }}
        onEdit={() => {
          // Writing ends before the diagram editor gets its target, so the outline no longer has a
          // line in editing when the editor opens.
          setEditing(null)
          openDiagramEditor({ objectId, part, blockId: id })
        }}
      />
    </>
  )
}

/**
 * The entry supplies label, width and action, while its choices are read just to learn whether
 * expanding is possible. One disabled choice makes `isExpandable` false; an entry without choices
 * counts as expandable, since the negation of undefined is true.
 */
export const EmbedMenuSection = ({ entry, context }: BlockMenuSectionProps) => (
  <MenuSub>
    <MenuSubTrigger>
      <entry.icon aria-hidden />
      {entry.label(context)}
    </MenuSubTrigger>
    <MenuSubContent className={entry.width}>
      <EmbedDisplayChoices
        display={embedDisplayOf(context.block.props)}
        isExpandable={!entry.choices?.(context).some(({ disabled }) => disabled)}
        onSelect={display => entry.run(context, display)}
      />
    </MenuSubContent>
  </MenuSub>
)
