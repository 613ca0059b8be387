import { useState } from "react"
import { saveNow } from "#data/saving/saveNow.ts"
import { reloadPage, saveThen } from "./saveBeforeLeaving.ts"

/** For a part of the page that can no longer draw itself; what was written is still in memory. */
export const useSaveAndReload = () => {
  const [state, setState] = useState<"idle" | "saving" | "failed">("idle")
  const saveAndReload = async () => {
    setState("saving")
    if (!(await saveThen(saveNow, reloadPage))) setState("failed")
  }
  return { isSaving: state === "saving", hasFailed: state === "failed", saveAndReload }
}
