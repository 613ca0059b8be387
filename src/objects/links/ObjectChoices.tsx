/** The searchable list of an `ObjectPicker`. */
import { Plus } from "lucide-react"
import { type ReactNode, useMemo, useRef, useState } from "react"
import { withoutTagSign } from "#model/find/searchTerms.ts"
import { translate } from "#model/i18n/translate.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { beginsAsTyped } from "#model/titles/nameMatching.ts"
import { aliasesOf } from "#model/titles/objectNames.ts"
import {
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
  CommandResults,
} from "#shared/controls/CommandList.tsx"
import {
  hasExactTitleMatch,
  rankObjectMatches,
  tagLastUse,
  tagPickerLists,
} from "./pickerRanking.ts"

export interface ObjectChoicesProps {
  readonly placeholder: string
  readonly classIds: readonly string[]
  /** Ids that are not offered. One that was chosen in the open list stays there, and a press removes it. */
  readonly exclude: readonly string[]
  readonly recentIds?: readonly string[]
  /**
   * How the recent objects are found: by the last use of a tag, or by the last change of the
   * object.
   */
  readonly usage: "tags" | "modified"
  readonly recentLabel: string
  readonly restLabel: string
  readonly createLabel: (query: string) => string
  readonly renderOption?: (object: ObjectRecord) => ReactNode
  readonly onPick: (id: string) => void
  readonly onRemove: (id: string) => void
  readonly onCreate?: ((query: string) => void) | undefined
}

/** Only mounted while the popover is open, since ranking the objects takes time. */
export const ObjectChoices = ({
  placeholder,
  classIds,
  exclude,
  recentIds = [],
  usage,
  recentLabel,
  restLabel,
  createLabel,
  renderOption = ({ title }) => <span className="truncate">{title}</span>,
  onPick,
  onRemove,
  onCreate,
}: ObjectChoicesProps) => {
  const objects = useOutlineStore(state => state.objects)
  const [query, setQuery] = useState("")
  const field = useRef<HTMLInputElement>(null)
  // Whoever is used to type # before a tag means the tag.
  const wanted = usage === "tags" ? withoutTagSign(query.trim()) : query.trim()
  const recency = useMemo(() => {
    if (usage === "modified") return ({ lastUpdated }: ObjectRecord) => lastUpdated
    const uses = tagLastUse(objects.values())
    return ({ id }: ObjectRecord) => uses.get(id) ?? 0
  }, [objects, usage])
  const known = [...objects.values()].filter(
    object => classIds.includes(object.objectClassId) && isLive(object),
  )
  const candidates = known.filter(({ id }) => !exclude.includes(id))
  // A chosen row stays, or the next click would hit another one than the user sees.
  const { recent, rest } = useMemo(
    () =>
      wanted
        ? { recent: [], rest: rankObjectMatches(candidates, wanted, recentIds, recency) }
        : tagPickerLists(candidates, recentIds, recency),
    [wanted],
  )
  const canCreate = onCreate && wanted !== "" && !hasExactTitleMatch(known, wanted)

  const settle = () => {
    setQuery("")
    field.current?.focus()
  }
  const option = (object: ObjectRecord) => {
    const isChosen = exclude.includes(object.id)
    const choose = () => {
      if (isChosen) onRemove(object.id)
      else onPick(object.id)
      settle()
    }
    return (
      <CommandItem key={object.id} value={object.id} checked={isChosen} onSelect={choose}>
        {renderOption(object)}
      </CommandItem>
    )
  }
  const group = (label: string, members: readonly ObjectRecord[]) =>
    members.length > 0 && (
      <CommandGroup {...(!wanted && { heading: label })}>{members.map(option)}</CommandGroup>
    )
  const creation = canCreate && (
    <CommandItem
      value="create"
      data-create=""
      onSelect={() => {
        onCreate(wanted)
        settle()
      }}
    >
      <Plus aria-hidden />
      <span className="truncate">{createLabel(wanted)}</span>
    </CommandItem>
  )
  // Enter takes the first row.
  const isNewFirst = !rest[0] || !beginsAsTyped([rest[0].title, ...aliasesOf(rest[0])], wanted)
  return (
    <CommandList label={placeholder} shouldFilter={false}>
      <CommandInput
        ref={field}
        autoFocus
        value={query}
        onValueChange={setQuery}
        placeholder={placeholder}
      />
      <CommandResults
        // After a search the whole list comes back, and a double click would choose another row.
        onClickCapture={event => event.detail > 1 && event.stopPropagation()}
      >
        {!recent.length && !rest.length && !canCreate && (
          <CommandEmpty>{translate("picker.empty")}</CommandEmpty>
        )}
        {isNewFirst && creation}
        {group(recentLabel, recent)}
        {group(restLabel, rest)}
        {!isNewFirst && creation}
      </CommandResults>
    </CommandList>
  )
}
