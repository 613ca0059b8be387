/** Tags as chips, and the picker that adds them to an object. */
import { X } from "lucide-react"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { ensureTag } from "#data/objects/tags.ts"
import { usePref } from "#data/prefs/preference.ts"
import { recentTagsPref, recordRecentTag } from "#data/prefs/recentChoices.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { addUnique, removeValue, tagsOf } from "#model/objects/propertyValues.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { splitTitlePath } from "#model/titles/titleKeys.ts"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { writePropertyValue } from "../properties/valueEditors.tsx"
import { ObjectPicker } from "./ObjectPicker.tsx"

/**
 * Only `id` is needed. The remove button is drawn just when `onRemove` is given.
 */
interface TagChipProps {
  readonly id: string
  readonly onRemove?: () => void
  /**
   * Compared with undefined when drawn, so a count of 0 is still shown.
   */
  readonly count?: number
  /** Whether another tag has the same name. The chip then has a mark that says so. */
  readonly sameName?: boolean
  /** Shows the tag's own icon in place of the # sign. */
  readonly objectIcon?: boolean
  /**
   * Leaves out the parent part of the title. The full title then moves to the native tooltip,
   * provided there is a parent to leave out.
   */
  readonly leafOnly?: boolean
  readonly large?: boolean
}

export const TagChip = ({
  id,
  onRemove,
  count,
  sameName = false,
  objectIcon = false,
  leafOnly = false,
  large = false,
}: TagChipProps) => {
  // Undefined when the store has no object with this id. The chip is still drawn then, with a
  // fallback title and the # sign, so that a dangling tag can be seen and removed.
  const tag = useOutlineStore(({ objects }) => objects.get(id))
  const title = tag?.title ?? translate("tags.tagNotFound")
  const { parent, leaf } = splitTitlePath(title)
  return (
    <span
      data-tag-chip={title}
      title={leafOnly && parent ? title : undefined}
      className={classNames(
        "group/chip inline-flex max-w-full items-center gap-1 rounded-sm text-type-tag-text",
        large ? "h-8 px-2.5 text-sm" : "-ms-1 h-6 px-1 text-compact",
      )}
    >
      {objectIcon && tag ? <ObjectIcon object={tag} /> : <span className="opacity-55">#</span>}
      <ObjectLink objectId={id} className="touch-tall truncate underline-offset-4 hover:underline">
        {parent && !leafOnly && <span className="opacity-55">{parent} / </span>}
        {leaf}
      </ObjectLink>
      {sameName && (
        <HintTooltip label={translate("tagWall.sameNameHint")}>
          <span data-same-name="" className="size-1.5 rounded-full bg-warning" />
        </HintTooltip>
      )}
      {count !== undefined && (
        <span className="text-xs tabular-nums opacity-60">{formatNumber(count)}</span>
      )}
      {onRemove && (
        <button
          type="button"
          aria-label={translate("tags.removeTagValue", { v0: title })}
          onClick={onRemove}
          className="grid size-3.5 flex-none place-items-center rounded-xs opacity-0 group-hover/chip:opacity-60 hover:opacity-100 focus-visible:opacity-100 touch:size-6 touch:opacity-60"
        >
          <X aria-hidden className="size-3" />
        </button>
      )}
    </span>
  )
}

interface TagPickerProps {
  readonly empty: boolean
  /**
   * Ids that the list should not offer. The row passes every stored tag, including those it
   * doesn't show.
   */
  readonly exclude: readonly string[]
  readonly onAdd: (id: string) => void
  readonly onRemove: (id: string) => void
}

const TagPicker = ({ empty, exclude, onAdd, onRemove }: TagPickerProps) => {
  const recentIds = usePref(recentTagsPref)
  // Shared by choosing an existing tag and creating one, so both end up among the recent tags.
  const pick = (id: string) => {
    recordRecentTag(id)
    onAdd(id)
  }
  // The tag has to exist before its id can be picked, so a failure in `ensureTag` leaves both the
  // recent tags and the object untouched. Errors are handled here because the caller below
  // discards the promise, and a rejection would otherwise go unhandled.
  const create = async (title: string) => {
    try {
      pick((await ensureTag(title)).id)
    } catch (error) {
      showSaveFailure(error)
    }
  }
  return (
    <ObjectPicker
      empty={empty}
      hint={translate("tags.addTag")}
      placeholder={translate("tags.searchOrCreate")}
      classIds={[classIds.tag]}
      exclude={exclude}
      recentIds={recentIds}
      usage="tags"
      recentLabel={translate("tags.recent")}
      restLabel={translate("tags.all")}
      createLabel={name => translate("tags.createTag", { name })}
      onPick={pick}
      onRemove={onRemove}
      onCreate={title => void create(title)}
    />
  )
}

/** The tags of an object without those in the trash. */
export const useLiveTags = (object: ObjectRecord): readonly string[] => {
  // The selector returns the ids joined into one string, because two equal strings compare as
  // equal while a newly filtered array differs from the previous one each time. This relies on ids
  // not containing a comma.
  const ids = useOutlineStore(({ objects }) =>
    tagsOf(object)
      .filter(id => {
        // An id without an object is dropped here too, not only a tag in the trash.
        const tag = objects.get(id)
        return tag && isLive(tag)
      })
      .join(),
  )
  // Splitting an empty string would give a list with one empty id instead of an empty list.
  return ids ? ids.split(",") : []
}

/** The tags as they are stored now, since several may be added before the view is drawn again. */
const storedTags = (objectId: string): readonly string[] => {
  // Reads the store at the time of the call, not through a hook, so it is meant for event
  // handlers. An object that is gone counts as having no tags.
  const object = outlineStore.getState().objects.get(objectId)
  return object ? tagsOf(object) : []
}

/**
 * Draws the live tags but edits the stored list, which may also hold tags in the trash. Writing
 * back `shown` would silently drop those. With a, b and c stored and b in the trash, the chips are
 * a and c, and removing a has to leave b and c.
 */
export const TagsRow = ({ object }: { readonly object: ObjectRecord }) => {
  const shown = useLiveTags(object)
  // Replaces the whole list of tags, so `next` must be complete and built from the stored tags.
  // The result isn't awaited.
  const write = (next: readonly string[]) => void writePropertyValue(object, { id: "tags" }, next)
  // Used by both the chips and the picker. It starts from the stored tags at the time of the
  // click, as adding does, so that quick edits in a row don't undo each other.
  const remove = (id: string) => write(removeValue(storedTags(object.id), id))
  return (
    <div data-tags-row="" className="flex min-w-0 flex-wrap items-center gap-x-1 touch:gap-y-2">
      {shown.map(id => (
        <TagChip key={id} id={id} onRemove={() => remove(id)} />
      ))}
      <TagPicker
        empty={!shown.length}
        exclude={tagsOf(object)}
        onAdd={id => write(addUnique(storedTags(object.id), id))}
        onRemove={remove}
      />
    </div>
  )
}
