/**
 * Shows what merging two notes will change, asks where both have different values, and merges them.
 */
import { ArrowLeftRight } from "lucide-react"
import { type ReactNode, useEffect, useState } from "react"
import {
  closeObjectMerge,
  objectMergeStore,
  openObjectMerge,
} from "#core/navigation/dialogs/dialogStores.ts"
import { combinationLabel } from "#core/navigation/keys/shortcutKeys.ts"
import { loadMergeSnapshot, mergeWithUndo } from "#data/undo/mergeWithUndo.ts"
import { offerUndo } from "#data/undo/undoToasts.ts"
import { objectParts, treeKey } from "#model/blocks/block.ts"
import { type Issue, toIssue } from "#model/errors/appError.ts"
import { issueText } from "#model/errors/issueText.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { joinItems, labelled } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import type { StoreSnapshot } from "#model/objects/objectRecord.ts"
import {
  defaultMergeChoices,
  type MergeChoices,
  type MergePlan,
  planMerge,
} from "#model/snapshots/mergePlan.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { isTag } from "#model/titles/objectNames.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Checkbox } from "#shared/controls/Checkbox.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { Field } from "#shared/controls/Field.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { SkeletonLines } from "#shared/controls/Placeholders.tsx"
import { Select } from "#shared/controls/Select.tsx"
import { conflictLabel, conflictValueText } from "./conflictValueText.ts"

/**
 * True while something still needs an answer: a conflict without a chosen side, a clashing alias
 * that isn't ticked for omission, or embeds whose conversion isn't ticked. The checkboxes are
 * therefore consents rather than free options, since the merge can't be confirmed until all of
 * them are ticked.
 */
const isUndecided = (plan: MergePlan, choices: MergeChoices): boolean =>
  plan.conflicts.some(({ key }) => !choices.properties[key]) ||
  plan.aliasConflicts.some(({ name }) => !choices.omitAliases.includes(name)) ||
  (plan.embeds.length > 0 && !choices.convertEmbeds)

/**
 * Adds up the blocks in all parts of an object. A part without a tree in the snapshot counts as 0.
 */
const blockCount = ({ trees }: StoreSnapshot, objectId: string): number =>
  objectParts.reduce((sum, part) => sum + (trees.get(treeKey(objectId, part))?.blocks.size ?? 0), 0)

/**
 * The choices belong to `MergeForm`. `onChange` gets a complete new value and not only the part
 * that changed.
 */
interface ChoicesProps {
  readonly plan: MergePlan
  readonly choices: MergeChoices
  readonly disabled: boolean
  readonly onChange: (choices: MergeChoices) => void
}

interface CheckRowProps {
  readonly checked: boolean
  readonly disabled: boolean
  readonly onChange: (isOn: boolean) => void
  readonly children: ReactNode
}

/**
 * Comparing with true turns any other state that the checkbox reports into a plain false.
 */
const CheckRow = ({ checked, disabled, onChange, children }: CheckRowProps) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: The checkbox is a button that it labels.
  <label className="flex items-start gap-2.5">
    <Checkbox
      checked={checked}
      disabled={disabled}
      onCheckedChange={isOn => onChange(isOn === true)}
    />
    <span className="min-w-0">{children}</span>
  </label>
)

/**
 * One control for each question that `isUndecided` checks, so a new kind of question has to be
 * added in both places. Otherwise the merge would either stay blocked with nothing to answer or go
 * ahead without asking.
 */
const Decisions = ({ plan, choices, disabled, onChange }: ChoicesProps) => {
  const { target, conflicts, aliasConflicts, embeds } = plan
  // Sets the side for one property and keeps the other answers. The objects are copied, not
  // changed, so that React sees a new state.
  const keep = (key: string, side: "source" | "target") => ({
    ...choices,
    properties: { ...choices.properties, [key]: side },
  })
  // An alias has one entry for each note that it clashes with. If "x" clashes with notes A and B,
  // there are two entries but a single checkbox, whose text names both owners.
  const clashing = [...new Set(aliasConflicts.map(({ name }) => name))]
  return (
    <>
      {conflicts.length > 1 && (
        <Button
          size="sm"
          className="max-w-full justify-self-start"
          disabled={disabled}
          onClick={() =>
            onChange({
              ...choices,
              properties: Object.fromEntries(conflicts.map(({ key }) => [key, "target" as const])),
            })
          }
        >
          <span className="truncate">
            {translate("merge.keepAllTarget", { title: target.title })}
          </span>
        </Button>
      )}
      {conflicts.map(conflict => {
        // Until a side is chosen the select has the value null and shows its placeholder. No side
        // is preselected here, so a difference can't be overlooked.
        const { key } = conflict
        // Both values are formatted with the target as context, including the one that comes from
        // the source.
        const text = (value: unknown) => ({ value: conflictValueText(target, key, value) })
        return (
          <Field key={key} label={conflictLabel(target, key)}>
            {({ id }) => (
              <Select<"source" | "target">
                id={id}
                value={choices.properties[key] ?? null}
                placeholder={translate("merge.choose")}
                disabled={disabled}
                onChange={side => onChange(keep(key, side))}
                options={[
                  {
                    value: "target",
                    label: translate("merge.keepTarget", text(conflict.target)),
                  },
                  { value: "source", label: translate("merge.useSource", text(conflict.source)) },
                ]}
              />
            )}
          </Field>
        )
      })}
      {clashing.map(name => (
        <CheckRow
          key={name}
          disabled={disabled}
          checked={choices.omitAliases.includes(name)}
          onChange={isOn =>
            onChange({
              ...choices,
              omitAliases: isOn
                ? [...choices.omitAliases, name]
                : choices.omitAliases.filter(other => other !== name),
            })
          }
        >
          {translate("merge.omitAlias", {
            name,
            owners: joinItems(
              aliasConflicts.filter(conflict => conflict.name === name).map(({ title }) => title),
            ),
          })}
        </CheckRow>
      ))}
      {embeds.length > 0 && (
        <CheckRow
          disabled={disabled}
          checked={choices.convertEmbeds}
          onChange={convertEmbeds => onChange({ ...choices, convertEmbeds })}
        >
          {translate("merge.embeds", { count: embeds.length })}
        </CheckRow>
      )}
    </>
  )
}

/**
 * A preview of the note that stays. It is drawn from the plan and the current answers, so ticking
 * an alias for omission removes it from the list at once.
 */
const Outcome = ({
  plan,
  count,
  omitted,
}: {
  readonly plan: MergePlan
  /** The number of blocks that will move. */
  readonly count: number
  /**
   * The names from `choices.omitAliases`.
   */
  readonly omitted: readonly string[]
}) => {
  const { source, target, tagged } = plan
  // The plan lists the aliases before any omission, so the omitted ones are filtered out here. If
  // none are left, a dash is shown.
  const aliases = plan.aliases.filter(alias => !omitted.includes(alias))
  return (
    <ul className="grid grid-cols-1 gap-1 rounded-lg bg-muted px-3.5 py-3">
      <li className="font-medium">
        {translate("merge.survivor", {
          title: target.title,
          type: classLabel(target.objectClassId),
        })}
      </li>
      <li>{translate("merge.body", { count, title: source.title })}</li>
      <li>{labelled(translate("objectHeader.aliases"), aliases.join(" · ") || "—")}</li>
      {isTag(target) && (
        <li>
          {translate("merge.tagged", {
            count: tagged,
            source: source.title,
            target: target.title,
          })}
        </li>
      )}
      <li className="text-muted-foreground">{translate("merge.links")}</li>
    </ul>
  )
}

/**
 * The source is merged into the target, and the target is the note that stays. Mixing up the two
 * ids reverses the merge.
 */
interface Pair {
  readonly sourceId: string
  readonly targetId: string
}

/**
 * The steps after the merge run only if it succeeds. If `mergeWithUndo` rejects, no event is sent,
 * the dialog stays open and the caller shows the error.
 */
const runMerge = async (snapshot: StoreSnapshot, pair: Pair, choices: MergeChoices) => {
  const { sourceId, targetId } = pair
  const step = await mergeWithUndo(snapshot, sourceId, targetId, choices)
  emitEvent("objects.merged", { targetId })
  closeObjectMerge()
  // The title comes from the snapshot, so it is the one from before the merge. The assertion holds
  // because `confirm` requires a plan made from this same snapshot.
  offerUndo(translate("merge.done", { title: snapshot.objects.get(targetId)!.title }), step)
}

/**
 * Loads a snapshot of the two notes, derives a plan from it, collects the answers and runs the
 * merge on that same snapshot. What the user confirms is therefore based on the data that was
 * shown. The component is remounted for each pair, so its state never carries over to another one.
 */
const MergeForm = ({ sourceId, targetId }: Pair) => {
  // The flag lives in the store and not in this form, so `ObjectMergeDialog` can refuse to close
  // during a merge too.
  const isBusy = useOutlineStore(({ mergeBusy }) => mergeBusy)
  const [snapshot, setSnapshot] = useState<StoreSnapshot | null>(null)
  const [choices, setChoices] = useState(defaultMergeChoices)
  const [error, setError] = useState<Issue | string | null>(null)
  // Only there to start the effect again: raising it makes `refresh` load a new snapshot for the
  // same pair.
  const [reads, setReads] = useState(0)
  useEffect(() => {
    // Set to false on unmount and before another load starts, so that a late answer from an
    // earlier load can't replace newer state.
    let isShown = true
    loadMergeSnapshot(sourceId, targetId).then(
      loaded => isShown && setSnapshot(loaded),
      failure => isShown && setError(toIssue(failure)),
    )
    return () => {
      isShown = false
    }
  }, [sourceId, targetId, reads])
  // Computed on each render and not stored, so it can't get out of step with the snapshot. A
  // snapshot without a plan is shown as an invalid merge.
  const plan = snapshot && planMerge(snapshot, sourceId, targetId)
  // An error blocks confirming as well. After a failed merge the user has to refresh first, which
  // loads the notes again instead of retrying with the old snapshot.
  const canConfirm = snapshot && plan && !isBusy && !error && !isUndecided(plan, choices)
  // The answers are dropped together with the snapshot, because the new one may have other
  // conflicts. Clearing the snapshot and the error also brings back the loading skeleton.
  const refresh = () => {
    setSnapshot(null)
    setChoices(defaultMergeChoices)
    setError(null)
    setReads(reads + 1)
  }
  const confirm = () => {
    // Checked here and not only on the button, since the keyboard shortcut calls this function
    // directly. It also tells the type checker that the snapshot is present.
    if (canConfirm) {
      // Covers all of `runMerge`. The rejection has to be caught here, because nothing awaits this
      // call.
      runMerge(snapshot, { sourceId, targetId }, choices).catch(failure =>
        setError(toIssue(failure)),
      )
    }
  }
  // During a merge, neither Escape nor a click outside may close the dialog, or its outcome and
  // any error would go unseen.
  const keepOpen = (event: Event) => isBusy && event.preventDefault()
  return (
    <DialogContent
      title={translate("merge.title")}
      description={translate("merge.explanation")}
      data-object-merge=""
      onEscapeKeyDown={keepOpen}
      onInteractOutside={keepOpen}
      // In the capture phase, before a focused list handles the key.
      onKeyDownCapture={event => {
        // Only Enter with Cmd or Ctrl confirms. A plain Enter goes on to the focused control.
        if (event.key !== "Enter" || !(event.metaKey || event.ctrlKey)) return
        // While an input method is composing text, Enter belongs to the composition and must not
        // start a merge.
        if (event.nativeEvent.isComposing) return
        // The key is swallowed even if confirming isn't possible yet, so the focused select or
        // button doesn't react to it instead.
        event.preventDefault()
        event.stopPropagation()
        confirm()
      }}
      actions={
        <>
          <Button disabled={isBusy} onClick={closeObjectMerge}>
            {translate("merge.cancel")}
          </Button>
          <Button
            look="primary"
            className="min-w-0 shrink! max-md:flex-auto!"
            disabled={!canConfirm}
            title={combinationLabel("Mod+Enter")}
            onClick={confirm}
          >
            <span className="truncate">
              {isBusy
                ? translate("merge.saving")
                : translate("merge.confirm", { title: plan?.target.title ?? "" })}
            </span>
          </Button>
        </>
      }
    >
      <div className="grid grid-cols-1 gap-3.5 text-sm">
        {error && (
          <InlineAlert
            kind="error"
            action={
              <Button size="sm" disabled={isBusy} onClick={refresh}>
                {translate("merge.refresh")}
              </Button>
            }
          >
            {issueText(error)}
          </InlineAlert>
        )}
        {!snapshot && !error && <SkeletonLines label={translate("merge.loading")} />}
        {snapshot && !plan && <InlineAlert kind="error">{translate("merge.invalid")}</InlineAlert>}
        {snapshot && plan && (
          <>
            <div className="flex flex-wrap items-center gap-3">
              <span className="min-w-0 flex-[1_1_14rem]">
                {translate("merge.direction", {
                  source: plan.source.title,
                  target: plan.target.title,
                })}
              </span>
              <Button
                size="sm"
                className="max-w-full"
                disabled={isBusy}
                onClick={() => openObjectMerge(targetId, sourceId)}
              >
                <ArrowLeftRight aria-hidden className="size-3.5" />
                <span className="truncate">
                  {translate("merge.swap", { title: plan.source.title })}
                </span>
              </Button>
            </div>
            <Outcome
              plan={plan}
              count={blockCount(snapshot, sourceId)}
              omitted={choices.omitAliases}
            />
            <Decisions plan={plan} choices={choices} disabled={isBusy} onChange={setChoices} />
            <p className="text-compact text-muted-foreground">{translate("merge.recovery")}</p>
          </>
        )}
      </div>
    </DialogContent>
  )
}

/**
 * The key joins both ids in order, so swapping the notes, say from "a:b" to "b:a", mounts a new
 * form with a new snapshot and default answers. Keeping the old answers would be wrong, since
 * "source" and "target" then mean the opposite notes.
 */
export const ObjectMergeDialog = () => {
  const { sourceId, targetId } = useStateStore(objectMergeStore, state => state)
  // Closing is refused while a merge runs, whichever way the dialog asks for it. `runMerge` isn't
  // affected, as it calls `closeObjectMerge` directly.
  const isBusy = useOutlineStore(({ mergeBusy }) => mergeBusy)
  // Both ids are needed. The check also narrows them to strings for `MergeForm`.
  const isOpen = sourceId !== null && targetId !== null
  return (
    <Dialog open={isOpen} onOpenChange={open => !open && !isBusy && closeObjectMerge()}>
      {isOpen && (
        <MergeForm key={`${sourceId}:${targetId}`} sourceId={sourceId} targetId={targetId} />
      )}
    </Dialog>
  )
}
