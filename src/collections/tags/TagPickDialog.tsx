/*
 * Offers the live tags, minus the excluded ones, and hands the id of the chosen one to the caller.
 * Typing changes the query, and each render works out the rows again from it: ranked matches for a
 * query, an ordered first part of all tags for a blank field. No tag is changed here; merging or
 * moving is left to onPick. The mode only decides the wording and whether the top level can be
 * chosen.
 */
import { useState } from "react"
import { liveObjects } from "#data/objects/findObjects.ts"
import { translate } from "#model/i18n/translate.ts"
import { rankObjectsByTitle } from "#model/titles/nameMatching.ts"
import { isTag } from "#model/titles/objectNames.ts"
import { compareTitlesZh } from "#model/titles/titleKeys.ts"
import {
  CommandEmpty,
  CommandInput,
  CommandItem,
  CommandList,
  CommandResults,
} from "#shared/controls/CommandList.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { firstOf } from "#shared/lib/firstOf.ts"

/**
 * Limits the rows with and without a query. Of 200 tags a blank field offers 60, and the others
 * are reached by typing.
 */
const shownTags = 60

interface TagPickDialogProps {
  readonly mode: "merge" | "move"
  /**
   * Ids that must not be offered, such as the tags that are themselves being merged.
   */
  readonly exclude: ReadonlySet<string>
  /**
   * Called on dismissal and also on a pick, then before onPick.
   */
  readonly onClose: () => void
  /** Null stands for the top level. */
  readonly onPick: (tagId: string | null) => void
}

/** Asks for the tag that other tags are merged into or moved under. */
export const TagPickDialog = ({ mode, exclude, onClose, onPick }: TagPickDialogProps) => {
  const [query, setQuery] = useState("")
  const isMerge = mode === "merge"
  const offered = liveObjects().filter(tag => isTag(tag) && !exclude.has(tag.id))
  // A query of spaces counts as blank, here and for the top level row. The command list has its
  // own filtering switched off, so these rows appear as they are ranked here.
  const tags = query.trim()
    ? rankObjectsByTitle(offered, query, shownTags).map(({ object }) => object)
    : firstOf(offered, shownTags, compareTitlesZh)
  // Closes before it reports, so onPick runs with the caller's dialog state already reset and may
  // start slow work.
  const pick = (tagId: string | null) => {
    onClose()
    onPick(tagId)
  }
  // Open for as long as it is mounted, so the caller has to stop rendering it in onClose.
  return (
    <Dialog open onOpenChange={isOpen => !isOpen && onClose()}>
      <DialogContent
        plain
        place="top"
        data-tag-pick=""
        title={translate(isMerge ? "tagList.mergeInto" : "tagList.moveUnder")}
        description={translate(isMerge ? "tagList.mergeHint" : "tagList.moveHint")}
      >
        <p className="px-4 pt-3.5 text-sm font-medium">
          {translate(isMerge ? "tagList.mergeInto" : "tagList.moveUnder")}
        </p>
        <CommandList shouldFilter={false} label={translate("tagWall.searchTags")}>
          <CommandInput
            value={query}
            onValueChange={setQuery}
            placeholder={translate("tagWall.searchTags")}
          />
          <CommandResults>
            <CommandEmpty>{translate("searchDialog.noResults")}</CommandEmpty>
            {!isMerge && !query.trim() && (
              <CommandItem value="top" onSelect={() => pick(null)}>
                {translate("tagList.top")}
              </CommandItem>
            )}
            {tags.map(({ id, title }) => (
              <CommandItem key={id} value={id} onSelect={() => pick(id)}>
                <span className="truncate">{`#${title}`}</span>
              </CommandItem>
            ))}
          </CommandResults>
        </CommandList>
      </DialogContent>
    </Dialog>
  )
}
