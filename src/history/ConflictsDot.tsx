/*
 * Loads the conflicts of one object and shows a dot labelled with their number, or nothing while
 * that is zero.
 */
import { useEffect, useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import { loadConflicts } from "./historyRequests.ts"

/** A dot for notes with versions that were set aside after a conflict. */
export const ConflictsDot = ({ objectId }: { readonly objectId: string }) => {
  const [count, setCount] = useState(0)
  useEffect(() => {
    // An answer for an earlier objectId must not set the count. A failed load leaves it as it was.
    let isShown = true
    loadConflicts(objectId).then(
      conflicts => isShown && setCount(conflicts.length),
      () => {},
    )
    return () => {
      isShown = false
    }
  }, [objectId])
  if (count === 0) return null
  const label = translate("history.conflicts", { count })
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      className="size-1.5 rounded-full bg-indicator"
    />
  )
}
