/** Sets, extends or clears one property of all selected objects. */
import { Check } from "lucide-react"
import { useState } from "react"
import { combinationLabel } from "#core/navigation/keys/shortcutKeys.ts"
import { lastDay } from "#model/dates/dateValue.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { optionWords, propertyLabel } from "#model/objects/classLabels.ts"
import { isLabelProperty, isObjectProperty, kindInfo } from "#model/objects/propertyKinds.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { ObjectChip, ObjectLinkPicker } from "#objects/links/ObjectLinks.tsx"
import { typedValueOf } from "#objects/properties/propertyKindViews.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { LabelChip } from "#shared/objectDisplay/LabelChip.tsx"
import { needsBatchConfirm } from "../lists/rowSelection.ts"
import {
  applyBulkChanges,
  type BulkChange,
  type BulkField,
  type BulkOp,
  bulkChangesFor,
  setProperty,
} from "./bulkChanges.ts"

/**
 * The ids may name objects that are no longer in the store; apply leaves those out. Whether the
 * rows came from "select all" matters only for the decision to ask first.
 */
export interface BulkEditRequest {
  readonly field: BulkField
  readonly ids: readonly string[]
  readonly bySelectAll: boolean
}

interface BulkEditDialogProps {
  readonly request: BulkEditRequest
  readonly onClose: () => void
}

/**
 * What the user chooses in the form. It is wider than the operations: "check" and "uncheck" both
 * become a "set" with true or false.
 */
type Mode = "set" | "clear" | "add" | "remove" | "check" | "uncheck"

const modeLabels = {
  set: "bulkEdit.modeSet",
  clear: "bulkEdit.modeClear",
  add: "bulkEdit.modeAdd",
  remove: "bulkEdit.modeRemove",
  check: "bulkEdit.modeCheck",
  uncheck: "bulkEdit.modeUncheck",
} as const

/**
 * One text for each mode, filled with the property name and the value. The result serves both as
 * the question before the write and as part of the message after it.
 */
const summaries = {
  set: "bulkEdit.sumSet",
  clear: "bulkEdit.sumClear",
  add: "bulkEdit.sumAdd",
  remove: "bulkEdit.sumRemove",
  check: "bulkEdit.sumCheck",
  uncheck: "bulkEdit.sumUncheck",
} as const

/**
 * Tells whether values are chosen from labels or objects and kept as ids, or typed as text. readOp
 * and the summary must agree on this, or one would read the wrong state.
 */
const isPicked = ({ property }: BulkField): boolean =>
  isLabelProperty(property) || isObjectProperty(property)

/**
 * The first mode is the one that the dialog starts in, so a field with several values starts with
 * "add", which keeps existing values, and not with "set", which replaces them.
 */
const modesOf = ({ kind, multiple }: BulkField): readonly Mode[] => {
  if (kindInfo(kind).value === "boolean") return ["check", "uncheck"]
  return multiple ? ["add", "remove", "set", "clear"] : ["set", "clear"]
}

/** The change that the form describes, or a text that says what is wrong. Null while something is missing. */
const readOp = (
  field: BulkField,
  mode: Mode,
  picked: readonly string[],
  text: string,
): BulkOp | string | null => {
  // Clearing needs no value, so it is ready at once and ignores what was picked or typed before
  // the mode changed.
  if (mode === "clear") return { op: "clear" }
  if (mode === "check" || mode === "uncheck") return { op: "set", value: mode === "check" }
  if (isPicked(field)) {
    if (!picked.length) return null
    // Both forms carry the ids, but "set" makes them the whole new value, while "add" and "remove"
    // pass them on as a difference to what each object has.
    return mode === "set" ? { op: "set", value: picked } : { op: mode, ids: picked }
  }
  const written = text.trim()
  const typed = typedValueOf(field.kind)
  // Blank text counts as missing, not as wrong, so an untouched field shows no error and can't be
  // used to clear the property.
  if (!written || !typed) return null
  const read = typed.read(written)
  // A string from the reader is its error text and is handed on as such. A value is wrapped in an
  // operation, so the two can't be confused even if the value itself is a string.
  return typeof read === "string" ? read : { op: "set", value: read.value }
}

const namedCount = 3

/**
 * Names the picked ids for the summary. An id that is found neither among the objects nor among
 * the options stands for itself. With five picks, only the first three are listed by name.
 */
const pickedNames = ({ property, options }: BulkField, picked: readonly string[]): string => {
  const { objects } = outlineStore.getState()
  const names = picked.map(id => {
    if (isObjectProperty(property)) return objects.get(id)?.title ?? id
    const option = options.find(each => each.id === id)
    return option ? optionWords(option) : id
  })
  const list = joinItems(names.slice(0, namedCount))
  return names.length > namedCount
    ? translate("bulkEdit.andMore", { list, count: names.length })
    : list
}

/**
 * A change that waits for confirmation, with everything needed to write it. The form isn't read
 * again after this.
 */
interface Pending {
  readonly changes: readonly BulkChange[]
  readonly summary: string
  readonly unchanged: number
}

export const BulkEditDialog = ({ request, onClose }: BulkEditDialogProps) => {
  const { field, ids, bySelectAll } = request
  const { kind, property } = field
  const typed = typedValueOf(kind)
  const modes = modesOf(field)
  // Every field has at least two modes, so the first one exists.
  const [mode, setMode] = useState<Mode>(modes[0]!)
  const [picked, setPicked] = useState<readonly string[]>([])
  const [text, setText] = useState("")
  const [pending, setPending] = useState<Pending | null>(null)
  const name = propertyLabel(property)
  // With this set, a new pick replaces the old one, and the object picker is hidden once something
  // is picked.
  const isSingle = !field.multiple && mode === "set"
  // Derived anew at each render, so the error text and the state of the button follow the input
  // without any state of their own.
  const op = readOp(field, mode, picked, text)
  const isReady = op !== null && typeof op !== "string"

  const write = ({ changes, summary }: Pending) => {
    // Closes first, so the dialog doesn't stay open during the write; the result is reported by
    // the message.
    onClose()
    void applyBulkChanges({
      set: setProperty(field.key, true),
      changes,
      message: count => translate("bulkEdit.done", { count, what: summary }),
    })
  }
  const apply = () => {
    // The button is disabled in this case, but the Enter key calls this function directly.
    if (!isReady) return
    const { objects } = outlineStore.getState()
    // Objects are read at this moment rather than when the dialog opened. Returning an empty list
    // for an unknown id makes flatMap drop it.
    const known = ids.flatMap(id => objects.get(id) ?? [])
    const changes = bulkChangesFor(known, field, op)
    if (!changes.length) {
      showToast(translate("bulkEdit.nothing"))
      onClose()
      return
    }
    const value = isPicked(field) ? pickedNames(field, picked) : text.trim()
    // Unchanged is counted from the objects found, not from the ids. With 10 ids, 9 objects found
    // and 6 changes, it is 3, and the missing object isn't counted.
    const next: Pending = {
      changes,
      summary: translate(summaries[mode], { name, value }),
      unchanged: known.length - changes.length,
    }
    // The size of the selection decides whether to ask, not the number of changes, so a large
    // selection can lead to a question about few changes.
    if (needsBatchConfirm({ count: ids.length, bySelectAll })) setPending(next)
    else write(next)
  }
  // Making a note takes a moment, in which the user may have chosen other ones.
  const toggle = (id: string) =>
    setPicked(now => {
      // Works on the latest picks rather than those of the render, so a pick that arrives late
      // doesn't undo others. An id that is already there is removed, which lets the same function
      // serve for adding and removing and keeps the list free of duplicates.
      if (now.includes(id)) return now.filter(other => other !== id)
      return isSingle ? [id] : [...now, id]
    })

  const cancel = <Button onClick={onClose}>{translate("dataMenu.cancel")}</Button>
  // Replaces the form with the question. Cancelling here closes the whole dialog and doesn't lead
  // back to the form.
  if (pending) {
    const { summary, changes, unchanged } = pending
    return (
      <Dialog open onOpenChange={isOpen => !isOpen && onClose()}>
        <DialogContent
          width="sm"
          title={translate("bulkEdit.confirmTitle", { count: changes.length })}
          actions={
            <>
              {cancel}
              <Button look="primary" onClick={() => write(pending)}>
                {translate("bulkEdit.apply")}
              </Button>
            </>
          }
        >
          <p className="first-letter:uppercase">{summary}</p>
          {unchanged > 0 && (
            <p className="text-muted-foreground">
              {translate("bulkEdit.unchanged", { count: unchanged })}
            </p>
          )}
          <p className="text-muted-foreground">
            {translate("bulkEdit.confirmBody", { key: combinationLabel("Mod+KeyZ") })}
          </p>
        </DialogContent>
      </Dialog>
    )
  }
  return (
    <Dialog open onOpenChange={isOpen => !isOpen && onClose()}>
      <DialogContent
        width="sm"
        title={translate("bulkEdit.title", { name })}
        description={translate("bulkEdit.scope", { count: ids.length })}
        actions={
          <>
            {cancel}
            <Button look="primary" disabled={!isReady} onClick={apply}>
              {translate("bulkEdit.apply")}
            </Button>
          </>
        }
      >
        <div className="grid grid-cols-1 gap-3">
          <SegmentedControl
            size="md"
            tone="primary"
            label={translate("bulkEdit.how")}
            value={mode}
            options={modes.map(value => ({ value, label: translate(modeLabels[value]) }))}
            onChange={next => {
              setMode(next)
              // A field with one value may hold only one pick in this mode, so just the latest is
              // kept: two picks a and b become b. Picks otherwise survive a change of mode.
              if (next === "set" && !field.multiple) setPicked(picked.slice(-1))
            }}
          />
          {isLabelProperty(property) && mode !== "clear" && (
            <div className="flex flex-wrap gap-1.5">
              {field.options.map(option => (
                <Button
                  key={option.id}
                  look="outline"
                  size="sm"
                  aria-pressed={picked.includes(option.id)}
                  onClick={() => toggle(option.id)}
                >
                  <LabelChip option={option} />
                  {picked.includes(option.id) && <Check aria-hidden className="size-3.5" />}
                </Button>
              ))}
            </div>
          )}
          {isObjectProperty(property) && mode !== "clear" && (
            <div className="flex flex-wrap items-center gap-1">
              {picked.map(id => (
                <ObjectChip key={id} id={id} onRemove={() => toggle(id)} />
              ))}
              {!(isSingle && picked.length) && (
                <ObjectLinkPicker
                  property={property}
                  inDialog
                  empty={!picked.length}
                  exclude={picked}
                  create={mode !== "remove"}
                  onAdd={toggle}
                  onRemove={toggle}
                />
              )}
            </div>
          )}
          {typed && mode === "set" && (
            <input
              autoFocus
              type={typed.type}
              max={typed.type === "date" ? lastDay : undefined}
              inputMode={typed.inputMode}
              aria-label={name}
              aria-invalid={typeof op === "string" || undefined}
              placeholder={typed.placeholder ?? translate("bulkEdit.valuePlaceholder")}
              value={text}
              onChange={event => setText(event.target.value)}
              onKeyDown={event => {
                // While an input method is composing, Enter accepts the composed text and must not
                // submit the form.
                if (event.key === "Enter" && !isComposingKey(event.nativeEvent)) apply()
              }}
              className="field"
            />
          )}
          {typeof op === "string" && (
            <p role="alert" className="text-xs text-destructive">
              {op}
            </p>
          )}
        </div>
      </DialogContent>
    </Dialog>
  )
}
