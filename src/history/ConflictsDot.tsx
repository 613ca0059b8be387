import { useEffect, useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import { loadConflicts } from "./historyRequests.ts"

/** Marks the way to the history of a note of which a version was set aside. */
export const ConflictsDot = ({ objectId }: { readonly objectId: string }) => {
  const [count, setCount] = useState(0)
  useEffect(() => {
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
