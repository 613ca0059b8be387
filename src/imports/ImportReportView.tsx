/*
 * Shows the result of an import as short sentences, followed by lists that can be opened. The
 * counts of the report become the sentences, while its problems are sorted into groups that each
 * get a list of their own. The listed images are counted before the sentences are built, because
 * one sentence depends on that number. Parts with nothing to tell are left out, and everything is
 * derived from the report on each render.
 */
import { maxNoteBytes } from "#exchange/importSources.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { formatStorageSize } from "#model/links/mediaFiles.ts"
import { ImportDetailsList } from "./ImportProgress.tsx"
import { groupImportProblems, type ImportJobReport, imageProblem } from "./importReport.ts"

const summaryLines = (report: ImportJobReport, listedImages: number): string[] => {
  const { notes, blocks, sourceTag, imagesFailed, replacesHome, settings } = report
  // Gives an array of one line or none, so that spreading it drops a count of zero without leaving
  // a gap.
  const counted = (key: MessageKey, count: number) => (count > 0 ? [translate(key, { count })] : [])
  return [
    translate("imports.reportNotes", { count: notes, v0: blocks }),
    ...counted("imports.reportTrashed", report.trashed),
    ...counted("imports.reportMergedDays", report.mergedDays),
    ...(sourceTag ? [translate("imports.reportSourceTag", { v0: sourceTag })] : []),
    ...counted("imports.reportAssets", report.assets),
    ...counted("imports.reportRemoteImages", report.remoteImages),
    ...(imagesFailed > listedImages ? counted("imports.reportImagesFailed", imagesFailed) : []),
    ...(replacesHome ? [translate("imports.reportHome")] : []),
    ...(settings ? [translate("imports.reportSettings")] : []),
  ]
}

export const ImportReportView = ({ report }: { readonly report: ImportJobReport }) => {
  const { renamed, renamedCount, droppedAliases, problems, problemCount } = report
  const { listed, warnings, others } = groupImportProblems(problems)
  // With 3 failed images and 3 listed ones, the heading of the list already gives the number, so
  // the sentence about failures is left out. With 5 failed and 3 listed it appears.
  const listedImages = listed.find(({ code }) => code === imageProblem)?.items.length ?? 0
  // The report can count more problems than it carries: 120 counted and 100 carried leave 20 for
  // the last line.
  const unlisted = problemCount - problems.length
  return (
    <div data-import-report="" className="grid grid-cols-1 gap-1.5">
      <ul className="text-compact">
        {summaryLines(report, listedImages).map(line => (
          <li key={line}>{line}</li>
        ))}
      </ul>
      {renamedCount > 0 && (
        <ImportDetailsList
          summary={translate("imports.reportRenamed", { count: renamedCount })}
          items={renamed.map(({ from, to }) => `${from} → ${to}`)}
        />
      )}
      {droppedAliases.length > 0 && (
        <p className="text-compact text-muted-foreground">
          {translate("imports.reportAliases", { count: droppedAliases.length })}
        </p>
      )}
      {listed.map(({ code, items, limit }) => {
        // The size put into the text is maxNoteBytes, so the usual message is true only if the
        // items exceeded exactly that limit. Any other limit, or null when the items had different
        // ones, selects the other message.
        const isUnknown = code === "file_too_large" && limit !== maxNoteBytes
        const key = isUnknown ? "imports.problem.file_too_large_unknown" : `imports.problem.${code}`
        const params = { count: items.length, v0: formatStorageSize(maxNoteBytes) }
        return (
          <ImportDetailsList
            key={code}
            problem={code}
            summary={translate(key as MessageKey, params)}
            items={items}
          />
        )
      })}
      {warnings.map(({ warning, count, samples }) => (
        <ImportDetailsList
          key={warning}
          problem={warning}
          summary={translate(`imports.warning.${warning}`, { count })}
          items={samples}
        />
      ))}
      {others.length > 0 && (
        <ImportDetailsList
          summary={translate("imports.reportProblems", { count: others.length })}
          items={others.map(({ code }) => code)}
        />
      )}
      {unlisted > 0 && (
        <p data-import-unlisted="" className="text-compact text-muted-foreground">
          {translate("imports.reportUnlisted", { count: unlisted })}
        </p>
      )}
    </div>
  )
}
