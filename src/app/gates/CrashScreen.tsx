/** Replaces a part of the page that has failed. */
import { Component, type ErrorInfo, type ReactNode, useState } from "react"
import { saveNow } from "#data/saving/saveNow.ts"
import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { reporter } from "#shared/lib/reporter.ts"
import { reloadPage, saveThen } from "../session/saveBeforeLeaving.ts"
import { GateCard, GateWindow } from "./GateCard.tsx"

/** Saves first, since the edits are still in memory. */
const useSaveAndReload = () => {
  // `failed` lasts only until the next press, which sets `saving` again and so takes the error
  // message away while the new attempt runs.
  const [state, setState] = useState<"idle" | "saving" | "failed">("idle")
  const saveAndReload = async () => {
    setState("saving")
    // The reload is handed over as a function, since it may only follow a finished save. After a
    // success the state stays at `saving`, which keeps the button disabled until the page is gone.
    if (!(await saveThen(saveNow, reloadPage))) setState("failed")
  }
  return { isSaving: state === "saving", hasFailed: state === "failed", saveAndReload }
}

/** Replaces the whole application. */
const CrashScreen = () => {
  const { isSaving, hasFailed, saveAndReload } = useSaveAndReload()
  return (
    <GateWindow data-app-crashed="">
      <GateCard
        role="alert"
        title={translate("crash.title")}
        hint={translate("crash.message")}
        actions={
          <Button look="primary" size="lg" disabled={isSaving} onClick={saveAndReload}>
            {translate(isSaving ? "crash.saving" : "crash.reload")}
          </Button>
        }
      >
        {hasFailed && (
          <InlineAlert kind="error" className="mt-5">
            {translate("crash.saveFailed")}
          </InlineAlert>
        )}
      </GateCard>
    </GateWindow>
  )
}

/** Replaces one screen; the frame around it still works. */
export const RouteCrash = () => {
  // Unlike `CrashScreen`, which adds an alert below its hint, this one has room for a single text,
  // so the failure replaces the message.
  const { isSaving, hasFailed, saveAndReload } = useSaveAndReload()
  return (
    <InlineAlert
      kind="error"
      title={translate("crash.title")}
      action={
        <Button disabled={isSaving} onClick={saveAndReload}>
          {translate(isSaving ? "crash.saving" : "crash.reload")}
        </Button>
      }
    >
      {translate(hasFailed ? "crash.saveFailed" : "crash.message")}
    </InlineAlert>
  )
}

/** Catches errors of the whole application that no other part has caught. */
export class AppErrorBoundary extends Component<{ readonly children: ReactNode }> {
  /**
   * Nothing sets this back to false, so only a reload leads out of the crash screen. React calls a
   * boundary for errors while rendering, not for those in event handlers or in promises.
   */
  override state = { hasCrashed: false }

  /**
   * React calls this while it is still rendering, so it may only return the new state. The report
   * has to wait for `componentDidCatch`.
   */
  static getDerivedStateFromError() {
    return { hasCrashed: true }
  }

  /**
   * Runs once the crash screen is in the page. React may have no component stack, and the reporter
   * then gets an empty string.
   */
  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    reporter.reportError(error, { boundary: "app" }, componentStack ?? "")
  }

  override render() {
    return this.state.hasCrashed ? <CrashScreen /> : this.props.children
  }
}
