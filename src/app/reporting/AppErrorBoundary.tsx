/*
 * Shows a crash screen in place of its children once one of them throws while rendering, and
 * reports the error with React's component stack.
 */
import { Component, type ErrorInfo, type ReactNode } from "react"
import { reporter } from "#shared/lib/reporter.ts"
import { CrashScreen } from "../gates/CrashScreen.tsx"

/** Around the whole application, for what no part of it has caught. */
export class AppErrorBoundary extends Component<{ readonly children: ReactNode }> {
  /**
   * Nothing here sets this back, so the crash screen stays until the boundary is mounted anew.
   */
  override state = { hasCrashed: false }

  static getDerivedStateFromError() {
    return { hasCrashed: true }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    reporter.reportError(error, { boundary: "app" }, componentStack ?? "")
  }

  override render() {
    return this.state.hasCrashed ? <CrashScreen /> : this.props.children
  }
}
