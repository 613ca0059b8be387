/** Shows which tags are untidy, each with a button that mends it. */
import { ArrowLeft, ArrowRight } from "lucide-react"
import { type ReactNode, useMemo, useState } from "react"
import { openObjectMerge } from "#core/navigation/dialogs/dialogStores.ts"
import { navigateToHref } from "#core/navigation/routes/router.ts"
import { searchQuery } from "#core/navigation/routes/routes.ts"
import { ensureTag } from "#data/objects/tags.ts"
import { trashWithUndo } from "#data/undo/trash.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { TagChip } from "#objects/links/Tags.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { Checkbox } from "#shared/controls/Checkbox.tsx"
import { needsBatchConfirm, useRowSelection } from "../lists/rowSelection.ts"
import { ConfirmTrash } from "../trash/ConfirmTrash.tsx"
import { TagPickDialog } from "./TagPickDialog.tsx"
import { mergeTags } from "./tagEdits.ts"
import { buildTagStats, type TagEntry } from "./tagStats.ts"
import { buildTagTidyReport, type TagPair } from "./tagTidyReport.ts"
import { useTagUsage } from "./tagUsage.ts"

/**
 * Limits the rows of the pair cards and of the missing parents. The number in the card's heading
 * still covers the whole list: 45 pairs show the count 45 and 30 rows, and the rest move up as
 * earlier pairs leave the report.
 */
const shownPairs = 30
/**
 * Limits the tags of a pick list until all are asked for. It only affects what is drawn, not what
 * can be selected.
 */
const shownPicks = 40

interface TidyCardProps {
  readonly kind: string
  readonly title: string
  /**
   * Passed in and not derived from the children, since those may show only the first part of a
   * list.
   */
  readonly count: number
  readonly hint?: string
  readonly children: ReactNode
}

const TidyCard = ({ kind, title, count, hint, children }: TidyCardProps) => (
  <section
    data-tidy-card={kind}
    className="grid content-start gap-3 rounded-lg p-4 shadow-[inset_0_0_0_1px_var(--border)]"
  >
    <h2 className="flex items-center gap-2 font-medium">
      {title}
      <span className="rounded-sm bg-muted px-1.5 text-xs text-muted-foreground tabular-nums">
        {formatNumber(count)}
      </span>
    </h2>
    {children}
    {hint && <p className="text-compact text-muted-foreground">{hint}</p>}
  </section>
)

/**
 * Each row reads from left to right: the tag that is merged away, then the one that is kept.
 * openObjectMerge takes the ids in the same order, and swapping them would turn the merge round.
 * The key joins both ids, so a tag that is part of two pairs doesn't produce the same key twice.
 */
const PairRows = ({ pairs }: { readonly pairs: readonly TagPair[] }) => (
  <ul className="grid grid-cols-1 gap-1">
    {pairs.slice(0, shownPairs).map(({ keep, merge }) => (
      <li
        key={`${keep.tag.id}:${merge.tag.id}`}
        data-tidy-pair=""
        className="flex min-h-8 items-center gap-2"
      >
        <TagChip id={merge.tag.id} count={merge.total.notes} />
        <ArrowRight aria-hidden className="size-3.5 flex-none text-muted-foreground" />
        <TagChip id={keep.tag.id} count={keep.total.notes} />
        <Button
          size="sm"
          className="ms-auto"
          onClick={() => openObjectMerge(merge.tag.id, keep.tag.id)}
        >
          {translate("tagTidy.merge")}
        </Button>
      </li>
    ))}
  </ul>
)

interface PickListProps {
  readonly list: readonly TagEntry[]
  /**
   * Set for the tags used once only. Unused tags can just be moved to the trash.
   */
  readonly canMerge?: boolean
}

/**
 * A list of tags to tick, with actions for the ticked ones. The selection is cleared only once an
 * action reports success, so after a failed merge or a cancelled confirmation the same tags are
 * still ticked.
 */
const PickList = ({ list, canMerge = false }: PickListProps) => {
  // Ids of the whole list and not just of the rows drawn, so the selection can also hold tags
  // beyond the first 40.
  const ids = list.map(({ tag }) => tag.id)
  const { selected, toggle, toggleAll, clear } = useRowSelection({ ids, hidden: "hold" })
  const [isAllShown, setAllShown] = useState(false)
  // One state for both dialogs, so they can't be open together. Null means that neither is.
  const [asks, setAsks] = useState<"merge" | "trash" | null>(null)
  // Made anew on each render. A running trash or merge keeps the array of the render it was
  // started from, so later ticks don't change what it works on.
  const chosen = [...selected]
  // Either opens the confirmation or trashes at once, depending on the number of tags. In the
  // first case nothing is trashed here: ConfirmTrash gets the same ids and clears the selection
  // through onDone. Because bySelectAll is fixed to false, selecting all of three tags is judged
  // like ticking three by hand.
  const trash = async () => {
    if (needsBatchConfirm({ count: chosen.length, bySelectAll: false })) setAsks("trash")
    else if (await trashWithUndo(chosen)) clear()
  }
  // The dialog's type allows null for the top level. Merge mode doesn't offer that row, and the
  // check keeps null away from mergeTags all the same. The target is never one of the chosen tags,
  // as the dialog gets the selection to exclude.
  const merge = async (targetId: string | null) => {
    if (targetId && (await mergeTags(chosen, targetId))) clear()
  }
  // The select button changes to clearing only when the selection is as long as the whole list.
  // With 50 tags, of which 40 are drawn, ticking those 40 still leaves it at selecting all.
  return (
    <>
      <ul className="flex flex-wrap gap-x-3.5 gap-y-1.5">
        {(isAllShown ? list : list.slice(0, shownPicks)).map(({ tag }) => (
          <li key={tag.id} className="flex max-w-full items-center gap-2">
            <Checkbox
              data-tidy-pick={tag.title}
              aria-label={translate("tagList.select", { name: tag.title })}
              checked={selected.has(tag.id)}
              onCheckedChange={() => toggle(tag.id)}
            />
            <TagChip id={tag.id} />
          </li>
        ))}
      </ul>
      <div className="flex flex-wrap gap-1.5">
        {!isAllShown && list.length > shownPicks && (
          <Button size="sm" look="quiet" onClick={() => setAllShown(true)}>
            {translate("tagTidy.showAll", { count: list.length })}
          </Button>
        )}
        <Button size="sm" look="quiet" onClick={toggleAll}>
          {translate(chosen.length === list.length ? "batchTrash.clear" : "batchTrash.selectAll")}
        </Button>
        {canMerge && (
          <Button size="sm" disabled={!chosen.length} onClick={() => setAsks("merge")}>
            {translate("tagList.mergeInto")}
          </Button>
        )}
        <Button size="sm" disabled={!chosen.length} onClick={() => void trash()}>
          {chosen.length
            ? translate("tagTidy.trashSelected", { count: chosen.length })
            : translate("batchTrash.moveToTrash")}
        </Button>
      </div>
      {asks === "merge" && (
        <TagPickDialog
          mode="merge"
          exclude={selected}
          onClose={() => setAsks(null)}
          onPick={targetId => void merge(targetId)}
        />
      )}
      {asks === "trash" && (
        <ConfirmTrash
          pending={{ ids: chosen, skipped: 0 }}
          dailyScope
          onClose={() => setAsks(null)}
          onDone={clear}
        />
      )}
    </>
  )
}

/**
 * Draws one card for each kind of untidiness that has entries and leaves out the rest.
 */
const Cards = ({ report }: { readonly report: ReturnType<typeof buildTagTidyReport> }) => {
  const { duplicates, underParent, usedOnce, unused, missingParents } = report
  // Without as const the kinds would widen to string, and the title keys built from them would no
  // longer be known to the type checker.
  const pairCards = [
    { kind: "duplicates", pairs: duplicates, hint: "tagTidy.duplicatesHint" },
    { kind: "underParent", pairs: underParent, hint: "tagTidy.underParentHint" },
  ] as const
  const pickCards = [
    { kind: "usedOnce", list: usedOnce, hint: "tagTidy.usedOnceHint" },
    { kind: "unused", list: unused, hint: "tagTidy.unusedHint" },
  ] as const
  // Missing parents are drawn apart from the tables above because no tag exists for them yet. They
  // have a title but no id, so the title serves as key, a dashed label takes the place of the
  // chip, and ensureTag makes the tag from that title.
  return (
    <div className="mt-6 grid grid-cols-[repeat(auto-fill,minmax(min(20rem,100%),1fr))] items-start gap-3.5 text-sm">
      {pairCards.map(
        ({ kind, pairs, hint }) =>
          pairs.length > 0 && (
            <TidyCard
              key={kind}
              kind={kind}
              title={translate(`tagTidy.${kind}`)}
              count={pairs.length}
              hint={translate(hint)}
            >
              <PairRows pairs={pairs} />
            </TidyCard>
          ),
      )}
      {pickCards.map(
        ({ kind, list, hint }) =>
          list.length > 0 && (
            <TidyCard
              key={kind}
              kind={kind}
              title={translate(`tagTidy.${kind}`)}
              count={list.length}
              hint={translate(hint)}
            >
              <PickList list={list} canMerge={kind === "usedOnce"} />
            </TidyCard>
          ),
      )}
      {missingParents.length > 0 && (
        <TidyCard
          kind="missingParents"
          title={translate("tagTidy.missingParents")}
          count={missingParents.length}
        >
          <ul className="grid grid-cols-1 gap-1">
            {missingParents.slice(0, shownPairs).map(({ title, children }) => (
              <li key={title} className="flex min-h-8 items-center gap-2.5">
                <span className="truncate rounded-sm border border-dashed border-control/60 px-1.5">
                  {`#${title}`}
                </span>
                <span className="text-compact text-muted-foreground">
                  {translate("tagTidy.childCount", { count: children.length })}
                </span>
                <Button
                  size="sm"
                  className="ms-auto"
                  onClick={() => void ensureTag(title).catch(toastFailure)}
                >
                  {translate("tagTidy.createParent")}
                </Button>
              </li>
            ))}
          </ul>
        </TidyCard>
      )}
    </div>
  )
}

/**
 * Keeps no list of its own. The report is derived from what useTagUsage returns and is built again
 * when that changes, so a mended tag drops out without the page having to remove it.
 */
export const TagTidyPage = () => {
  useLanguage()
  const { objects, usage, hierarchy, isKnown, failed } = useTagUsage()
  // False until the counts are known, which the text and the cards below use as their test. The
  // report is built from the flat list of all tags, not from the roots.
  const report = useMemo(
    // The report waits for all counts, or tags that are used would be called unused.
    () => isKnown && buildTagTidyReport(buildTagStats(objects, usage, hierarchy).all),
    [objects, usage, hierarchy, isKnown],
  )
  // Counts the kinds that have entries, not the entries: 12 duplicates and 3 unused tags give 2.
  // This needs each value of the report to be a list.
  const kinds = report ? Object.values(report).filter(list => list.length > 0).length : 0
  // A failure is only mentioned while there is no report. Once one exists it is shown even if
  // failed is set, and zero kinds gives the message that all is tidy.
  return (
    <div data-tag-tidy="">
      <Button
        size="sm"
        look="quiet"
        data-tag-tidy-back=""
        className="-ms-2.5"
        onClick={() => navigateToHref(`/notes${searchQuery({ type: classIds.tag })}`)}
      >
        <ArrowLeft aria-hidden className="size-3.5" />
        {translate("tagTidy.back")}
      </Button>
      <h1 className="mt-1 page-title">{translate("tagTidy.title")}</h1>
      <p data-tag-tidy-failed={!report && failed ? "" : undefined} className="page-intro">
        {report
          ? kinds
            ? translate("tagTidy.kinds", { count: kinds })
            : translate("tagTidy.clean")
          : translate(failed ? "tagTidy.refsFailed" : "tagTidy.loading")}
      </p>
      {report && <Cards report={report} />}
    </div>
  )
}
