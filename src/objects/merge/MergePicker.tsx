/** Asks which note to merge another one with. */
import { useRef, useState } from "react"
import {
  closeMergePicker,
  mergePickerStore,
  openObjectMerge,
} from "#core/navigation/dialogs/dialogStores.ts"
import { combinationLabel } from "#core/navigation/keys/shortcutKeys.ts"
import { activePanelTab, panelStore } from "#core/navigation/tabs/panel.ts"
import { translate } from "#model/i18n/translate.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { canMerge, mergeCandidates } from "#model/snapshots/mergePlan.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { rankObjectsByTitle } from "#model/titles/nameMatching.ts"
import {
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
  CommandResults,
} from "#shared/controls/CommandList.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { KeyHint, KeyHints } from "#shared/controls/KeyHints.tsx"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"

/**
 * The most results shown for a typed query.
 */
const foundCount = 30

/**
 * The note in the active tab of the side panel, as a list of one or none so that it can serve
 * directly as a group. A closed panel, a missing tab or a note that can't be merged with `self`
 * gives an empty list. The panel is read at render time and not subscribed to.
 */
const besideOf = (self: ObjectRecord, objects: ReadonlyMap<string, ObjectRecord>) => {
  const panel = panelStore.getState()
  const beside = panel.open ? objects.get(activePanelTab(panel)?.objectId ?? "") : undefined
  return beside && canMerge(self, beside) ? [beside] : []
}

/**
 * Lists the notes that `self` can be merged with. Without a query these are the note in the panel
 * and the similar ones, and with a query the closest titles among all notes that can be merged.
 */
const Partners = ({ self }: { readonly self: ObjectRecord }) => {
  const [query, setQuery] = useState("")
  // Whether Shift was held at the last key or pointer press. A ref is enough, because the value is
  // only read when a note is picked and nothing drawn depends on it.
  const keepsSelf = useRef(false)
  const objects = useOutlineStore(state => state.objects)
  // A query of only spaces counts as none, so the suggestions stay.
  const wanted = query.trim()
  const beside = besideOf(self, objects)
  // A function, so that going through all objects happens only when there is a query to rank.
  const mergeable = () => [...objects.values()].filter(object => canMerge(self, object))
  // The note from the panel is taken out of the similar ones, so it isn't listed twice. Empty
  // groups are filtered out when drawn, so that no heading stands alone.
  const groups = wanted
    ? [
        {
          heading: "merge.pickFound" as const,
          members: rankObjectsByTitle(mergeable(), wanted, foundCount).map(({ object }) => object),
        },
      ]
    : [
        { heading: "merge.pickBeside" as const, members: beside },
        {
          heading: "merge.pickSimilar" as const,
          members: mergeCandidates(objects.values(), self).filter(
            object => !beside.includes(object),
          ),
        },
      ]
  // The first id given to `openObjectMerge` is the note that is merged away, the second the one
  // that stays. By default `self` goes into the chosen note, and with Shift the chosen note goes
  // into `self`. The picker closes first, so the two dialogs don't overlap.
  const pick = (other: ObjectRecord) => {
    closeMergePicker()
    if (keepsSelf.current) openObjectMerge(other.id, self.id)
    else openObjectMerge(self.id, other.id)
  }
  // `onSelect` isn't given the event, so the state of Shift is recorded in the capture phase,
  // before the list reacts to the key or click. Each press overwrites the last one: a capital
  // letter typed with Shift has no effect on a later plain Enter.
  const rememberShift = ({ shiftKey }: { readonly shiftKey: boolean }) => {
    keepsSelf.current = shiftKey
  }
  return (
    <CommandList
      shouldFilter={false}
      label={translate("merge.pickPlaceholder")}
      onKeyDownCapture={rememberShift}
      onPointerDownCapture={rememberShift}
    >
      <CommandInput
        value={query}
        onValueChange={setQuery}
        placeholder={translate("merge.pickPlaceholder")}
      />
      <CommandResults>
        <CommandEmpty>
          {translate(wanted ? "searchDialog.noResults" : "merge.pickTypeToSearch")}
        </CommandEmpty>
        {groups
          .filter(({ members }) => members.length > 0)
          .map(({ heading, members }) => (
            <CommandGroup key={heading} heading={translate(heading)}>
              {members.map(object => (
                <CommandItem
                  key={object.id}
                  value={`${heading}:${object.id}`}
                  onSelect={() => pick(object)}
                >
                  <ObjectIcon object={object} />
                  <span className="min-w-0 truncate">{object.title}</span>
                  <span className="row-hint">{classLabel(object.objectClassId)}</span>
                </CommandItem>
              ))}
            </CommandGroup>
          ))}
      </CommandResults>
      <KeyHints>
        <KeyHint keys="↵">{translate("merge.pickInto")}</KeyHint>
        <KeyHint keys={combinationLabel("Shift+Enter")}>
          {translate("merge.pickKeepSelf", { title: self.title })}
        </KeyHint>
        <KeyHint keys="Esc">{translate("searchDialog.close")}</KeyHint>
      </KeyHints>
    </CommandList>
  )
}

/**
 * Open exactly while the store holds the id of an existing object, so it also closes if that
 * object goes away. `Partners` has the object's id as its key, which gives another note an empty
 * query and a reset Shift state.
 */
export const MergePicker = () => {
  const { objectId } = useStateStore(mergePickerStore, state => state)
  // While the picker is closed the id is null, and the lookup finds no object.
  const self = useOutlineStore(({ objects }) => objects.get(objectId ?? ""))
  return (
    <Dialog open={self !== undefined} onOpenChange={isOpen => !isOpen && closeMergePicker()}>
      {self && (
        <DialogContent
          plain
          place="top"
          title={translate("merge.pickTitle", { title: self.title })}
          description={translate("merge.pickHint")}
        >
          <p className="px-4 pt-3.5 text-sm font-medium">
            {translate("merge.pickTitle", { title: self.title })}
          </p>
          <Partners key={self.id} self={self} />
        </DialogContent>
      )}
    </Dialog>
  )
}
