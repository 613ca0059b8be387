/** Rates a note with a few keys. */
import { Check } from "lucide-react"
import { type KeyboardEvent, useRef, useState } from "react"
import { updateObjectFields } from "#data/objects/updateObject.ts"
import { translate } from "#model/i18n/translate.ts"
import { propertyLabel } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { PropertyDefinition } from "#model/objects/propertyKinds.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Dialog, DialogContent, DialogTitle } from "#shared/controls/Dialog.tsx"
import { KeyHint, KeyHints } from "#shared/controls/KeyHints.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { LabelChip } from "#shared/objectDisplay/LabelChip.tsx"
import { closeRating, ratingColumns, ratingStore } from "./ratedObject.ts"
import { pickOption, pressRatingKey, startRating } from "./ratingState.ts"

/**
 * Gives the position of the stored option, or null if there is none. The order of the options
 * decides, not that of the value: with options a, b, c and the value ["c", "b"] the result is 1. A
 * value that isn't an array counts as unrated.
 */
const storedPick = ({ properties }: ObjectRecord, { id, options = [] }: PropertyDefinition) => {
  const value = properties[id]
  const index = options.findIndex(option => Array.isArray(value) && value.includes(option.id))
  return index < 0 ? null : index
}

/**
 * Suggests the default option or, if it isn't among the options, the middle one. With an even
 * number that is the lower of the two in the middle: five options give index 2, four give index 1.
 */
const suggestionOf = ({ options = [], defaultOption }: PropertyDefinition): number => {
  const index = options.findIndex(({ id }) => id === defaultOption)
  return index < 0 ? Math.floor((options.length - 1) / 2) : index
}

/**
 * Works on positions of options and turns them back into option ids only when saving. Clicks and
 * keys change just the local state, so closing without saving leaves the object as it was.
 */
const RatingForm = ({ object }: { readonly object: ObjectRecord }) => {
  const panel = useRef<HTMLDivElement>(null)
  // Fixed when the form opens. `stored`, `state.picks` and the columns on screen are matched by
  // index, so the list must not change its order or length in between.
  const [columns] = useState(() => ratingColumns(object.objectClassId))
  // The ratings at opening. They decide what counts as changed in save and which option carries
  // the check mark.
  const [stored] = useState(() => columns.map(column => storedPick(object, column)))
  // The three lists are parallel, with one entry for each column.
  const [state, setState] = useState(() =>
    startRating({
      picks: stored,
      sizes: columns.map(({ options = [] }) => options.length),
      defaults: columns.map(suggestionOf),
    }),
  )
  // Writes just the columns whose pick differs from the one at opening, so a rating changed
  // elsewhere in the meantime isn't overwritten by an untouched column.
  const save = () => {
    const changed = columns.flatMap(({ id, options = [] }, index) => {
      const pick = state.picks[index] ?? null
      // Picks are compared with null, because 0 is the first option and a valid pick. With stored
      // null and pick 0 the entry is the property's id with a list holding the first option's id;
      // a cleared pick gives an empty list, and an unchanged one gives no entry.
      return pick === stored[index] ? [] : [[id, pick === null ? [] : [options[pick]!.id]]]
    })
    if (changed.length) {
      // All changed columns go into one update. The dialog closes without waiting for it.
      void updateObjectFields(object.id, { properties: Object.fromEntries(changed) })
    }
    closeRating()
  }
  // Handles the keys for the whole dialog, wherever the focus is inside it.
  const onKeyDown = (event: KeyboardEvent) => {
    // Shortcuts with a modifier and keys that belong to an input method are left alone.
    if (event.nativeEvent.isComposing || event.metaKey || event.ctrlKey || event.altKey) return
    if (event.key === "Enter") save()
    else if (event.key !== " ") {
      // Space skips this and goes straight to preventDefault, so it has no effect on the rating
      // and doesn't scroll.
      const next = pressRatingKey(state, event.nativeEvent)
      // A key that gives no new state returns before preventDefault, so it keeps its usual effect
      // in the dialog and the browser.
      if (!next) return
      setState(next)
    }
    event.preventDefault()
  }
  return (
    <DialogContent
      ref={panel}
      plain
      title={null}
      description={translate("rating.description")}
      data-rating-dialog=""
      width={columns.length > 1 ? "md" : "sm"}
      onKeyDown={onKeyDown}
      onOpenAutoFocus={event => {
        // The panel itself takes the focus instead of a control inside it, so that the rating keys
        // work from the first press.
        event.preventDefault()
        panel.current?.focus()
      }}
    >
      <DialogTitle className="truncate px-5 pt-4.5 text-base/6 font-semibold">
        {object.title}
      </DialogTitle>
      <div className="grid auto-cols-fr gap-3 px-3 py-3 text-sm md:grid-flow-col">
        {columns.map((property, column) => {
          // Keys act on this column. The others are dimmed but can still be clicked.
          const isActive = column === state.column
          return (
            <div
              key={property.id}
              data-rating-column={property.id}
              data-active={isActive || undefined}
              className={classNames(
                "grid content-start gap-px transition-opacity",
                !isActive && "opacity-60 hover:opacity-100",
              )}
            >
              <h3 className="px-2 pb-1 text-xs font-medium text-muted-foreground">
                {propertyLabel(property)}
              </h3>
              {property.options?.map((option, index) => (
                <button
                  key={option.id}
                  type="button"
                  tabIndex={-1}
                  data-rating-option={index + 1}
                  aria-pressed={state.picks[column] === index}
                  onClick={() => setState(pickOption(state, column, index))}
                  className={classNames(
                    "flex h-9 items-center gap-3 rounded-md px-2 transition-colors hover:bg-accent aria-pressed:bg-accent max-md:h-11",
                    isActive && "aria-pressed:shadow-[inset_0_0_0_1.5px_var(--color-control)]",
                  )}
                >
                  <span className="w-3 text-xs text-muted-foreground tabular-nums">
                    {index + 1}
                  </span>
                  <LabelChip option={option} />
                  {stored[column] === index && (
                    <Check
                      role="img"
                      aria-label={translate("rating.current")}
                      className="ms-auto size-3.5 text-muted-foreground"
                    />
                  )}
                </button>
              ))}
            </div>
          )
        })}
      </div>
      <div className="flex items-center border-t border-border ps-1 pe-3 max-md:p-3 [&>footer]:border-0">
        <KeyHints>
          <KeyHint keys="↑↓">{translate("searchDialog.select")}</KeyHint>
          {columns.length > 1 && <KeyHint keys="←→">{translate("rating.switchColumn")}</KeyHint>}
          <KeyHint keys="1–5">{translate("rating.direct")}</KeyHint>
          <KeyHint keys="Esc">{translate("searchDialog.close")}</KeyHint>
        </KeyHints>
        <Button size="sm" look="primary" tabIndex={-1} className="ms-auto" onClick={save}>
          {translate("rating.save")} ↵
        </Button>
      </div>
    </DialogContent>
  )
}

/**
 * Open exactly while the id in ratingStore belongs to an object in the outline store, so the
 * dialog also closes if that object disappears. The key gives each object a fresh form; without
 * it, the picks of the previous one would carry over.
 */
export const RatingDialog = () => {
  const { objectId } = useStateStore(ratingStore, state => state)
  const object = useOutlineStore(({ objects }) => objects.get(objectId ?? ""))
  return (
    <Dialog open={object !== undefined} onOpenChange={isOpen => !isOpen && closeRating()}>
      {object && <RatingForm key={object.id} object={object} />}
    </Dialog>
  )
}
