/*
 * Turns a failed TikZ drawing into a translated message for the reader, and into an event that
 * carries only the kind and not TeX's own message.
 */
import { emitEvent } from "#model/events/eventsBus.ts"
import { translate } from "#model/i18n/translate.ts"
import type { TikzProblem } from "./tikz/tikzDocument.ts"

export const tikzProblemMessage = (problem: TikzProblem): string => {
  if (problem.kind === "nonAscii") return translate("codeBlock.tikzNonAscii")
  if (problem.kind === "timeout") return translate("codeBlock.tikzTimeout")
  if (problem.kind === "load") return translate("codeBlock.tikzLoadFailed")
  // An empty message also gets the general text, as `||` is used here.
  return problem.message || translate("codeBlock.tikzUnknownError")
}

const reported = new Set<TikzProblem["kind"]>()

/** Each kind once, since every key may bring the same again. */
export const reportTikzFailure = ({ kind }: TikzProblem): void => {
  if (reported.has(kind)) return
  reported.add(kind)
  emitEvent("tikz.failed", { reason: kind })
}
