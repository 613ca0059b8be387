/*
 * Shows a search dialog that is open exactly while `embedTarget` in the media store is set. The
 * typed text lives in local state, and the suggestions are worked out again on each render that
 * follows a keystroke. Choosing one builds an embed block around a single wiki link to the chosen
 * id. `insertFromDialog` then clears the target, which closes the dialog, and inserts the block at
 * the target it was handed.
 */
import { useState } from "react"
import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { mediaInsertStore } from "#data/assets/importFiles.ts"
import { suggestObjects } from "#editor/menus/objectSuggestions.ts"
import { translate } from "#model/i18n/translate.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import {
  CommandEmpty,
  CommandInput,
  CommandItem,
  CommandList,
  CommandResults,
} from "#shared/controls/CommandList.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { PathTitle } from "#shared/objectDisplay/TitlePaths.tsx"
import { insertFromDialog } from "./insertFromDialog.ts"

/** Asks which note to embed, after the slash command for that. */
export const EmbedObjectPicker = () => {
  const target = useStateStore(mediaInsertStore, ({ embedTarget }) => embedTarget)
  const close = () => mediaInsertStore.setState({ embedTarget: null })
  // The target comes from this render and is passed on as an argument, because the store already
  // holds null by the time the block is inserted. Without a target a choice does nothing.
  const choose = (id: string) => {
    const content = [{ type: "wikiLink", attrs: { id } }] as const
    if (target) insertFromDialog(target, { kind: "embed", content }, close)
  }
  return (
    <Dialog open={target !== null} onOpenChange={open => !open && close()}>
      <DialogContent plain place="top" title={translate("mediaDialogs.embedObject")}>
        <p aria-hidden className="menu-caption px-4.5 pt-3 pb-0">
          {translate("mediaDialogs.embedObject")}
        </p>
        <ObjectSearch onChoose={choose} />
      </DialogContent>
    </Dialog>
  )
}

const ObjectSearch = ({ onChoose }: { readonly onChoose: (id: string) => void }) => {
  const [query, setQuery] = useState("")
  // A plain read, not a subscription: typing renders this again, but a change of the objects alone
  // does not.
  const { objects } = outlineStore.getState()
  // A suggestion of another kind, or one whose id is not in the map, turns into an empty array,
  // which `flatMap` drops. Three suggestions with one such among them give two rows.
  const found = suggestObjects(query, false).flatMap(
    item => (item.kind === "object" && objects.get(item.objectId)) || [],
  )
  // The results are already matched to the query and the items carry ids as values, not titles, so
  // the list's own filter is off.
  return (
    <CommandList label={translate("mediaDialogs.findAnObjectToEmbed")} shouldFilter={false}>
      <CommandInput
        autoFocus
        size="lg"
        aria-label={translate("mediaDialogs.findAnObjectToEmbed")}
        placeholder={translate("mediaDialogs.enterATitleOrAlias")}
        value={query}
        onValueChange={setQuery}
      />
      <CommandResults label={translate("mediaDialogs.objectsAvailableToEmbed")}>
        {found.map(object => (
          <CommandItem key={object.id} value={object.id} onSelect={() => onChoose(object.id)}>
            <ObjectIcon object={object} className={classIconColor(object.objectClassId)} />
            <span className="truncate">
              <PathTitle title={object.title} />
            </span>
          </CommandItem>
        ))}
        <CommandEmpty>{translate("mediaDialogs.noObjectsFound")}</CommandEmpty>
      </CommandResults>
    </CommandList>
  )
}
