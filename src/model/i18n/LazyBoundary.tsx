import { Component, type ReactNode, Suspense, useEffect, useState } from "react"
import { isChunkLoadError } from "#shared/lib/missingModule.ts"
import { translate } from "./translate.ts"
import { useLanguage } from "./useLanguage.ts"

let reloadPage = () => location.reload()

/** Start-up sets a reload that first saves what is unsaved. */
export const setReloadAfterUpdate = (reload: () => void): void => {
  reloadPage = reload
}

let asksServer: () => Promise<boolean> = async () => navigator.onLine

/** Start-up sets the function that asks whether the application's server answers. */
export const setServerProbe = (probe: () => Promise<boolean>): void => {
  asksServer = probe
}

/**
 * Why a module failed to load. If the server answers, an update has replaced the file, and a reload
 * helps; without a server, a reload could lose the whole page.
 */
export const moduleFailure = async (): Promise<"loadable.moduleUpdated" | "loadable.offline"> =>
  (await asksServer()) ? "loadable.moduleUpdated" : "loadable.offline"

interface NoticeProps {
  readonly drawAgain: () => void
}

const ModuleLoadNotice = ({ drawAgain }: NoticeProps) => {
  useLanguage()
  const [text, setText] = useState<Awaited<ReturnType<typeof moduleFailure>> | null>(null)
  useEffect(() => void moduleFailure().then(setText), [])
  if (!text) return null
  const isUpdated = text === "loadable.moduleUpdated"
  return (
    <div
      role="alert"
      data-module-load-error=""
      className="flex flex-wrap items-center gap-x-3.5 gap-y-2 rounded-lg bg-muted px-3.5 py-2.5 text-sm text-foreground"
    >
      <span>{translate(text)}</span>
      <button
        type="button"
        onClick={isUpdated ? () => reloadPage() : drawAgain}
        className="h-8 rounded-md bg-primary px-3 font-medium text-primary-foreground outline-none focus-visible:ring-2 focus-visible:ring-ring focus-visible:ring-offset-2 pointer-coarse:h-11"
      >
        {translate(isUpdated ? "loadable.reload" : "common.retry")}
      </button>
    </div>
  )
}

interface Props {
  /** Shown while the code of the screen loads. */
  readonly fallback?: ReactNode
  /** The children are a dialog or the like, without a place in the page: the notice floats above the page. */
  readonly isFloating?: boolean
  /** Draws the children again, which loads the missing module. */
  readonly drawAgain?: () => void
  readonly children: ReactNode
}

interface State {
  readonly failure: { readonly error: unknown } | null
  readonly children: ReactNode
}

/** Shows a notice if a screen that loads on first use can't be loaded. */
export class LazyBoundary extends Component<Props, State> {
  override state: State = { failure: null, children: this.props.children }

  static getDerivedStateFromError(error: unknown): Partial<State> {
    return { failure: { error } }
  }

  /** New children clear the failure, so a screen that is opened again also loads again. */
  static getDerivedStateFromProps({ children }: Props, state: State): Partial<State> | null {
    return children === state.children ? null : { failure: null, children }
  }

  private readonly drawAgain = () =>
    this.props.drawAgain ? this.props.drawAgain() : this.setState({ failure: null })

  override render() {
    const { failure } = this.state
    if (!failure) return <Suspense fallback={this.props.fallback}>{this.props.children}</Suspense>
    if (!isChunkLoadError(failure.error)) throw failure.error
    const notice = <ModuleLoadNotice drawAgain={this.drawAgain} />
    if (!this.props.isFloating) return notice
    return (
      <div className="fixed inset-x-4 bottom-20 z-50 mx-auto w-fit rounded-lg shadow-lg">
        {notice}
      </div>
    )
  }
}
