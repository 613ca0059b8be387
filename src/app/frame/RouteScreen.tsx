import { Component, type ErrorInfo, type ReactNode } from "react"
import type { Place } from "#core/navigation/routes/createRouter.ts"
import { getRouter, useRoute } from "#core/navigation/routes/router.ts"
import { translate } from "#model/i18n/translate.ts"
import { SkeletonLines } from "#shared/controls/Skeleton.tsx"
import { reporter } from "#shared/lib/reporter.ts"
import { RouteCrash } from "../gates/CrashScreen.tsx"

interface Props {
  readonly place: Place
  readonly children: ReactNode
}

interface State {
  readonly place: Place | null
  readonly hasCrashed: boolean
}

/** A screen that fails takes nothing else with it, and is tried again at the next place. */
class ScreenBoundary extends Component<Props, State> {
  override state: State = { place: null, hasCrashed: false }

  static getDerivedStateFromError() {
    return { hasCrashed: true }
  }

  static getDerivedStateFromProps({ place }: Props, state: State) {
    return place === state.place ? null : { place, hasCrashed: false }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    reporter.reportError(error, { boundary: "route" }, componentStack ?? "")
  }

  override render() {
    return this.state.hasCrashed ? <RouteCrash /> : this.props.children
  }
}

/** The screen of the place that the address names. */
export const RouteScreen = () => {
  const place = useRoute(({ shown }) => shown)
  // The notes have to be read first to know where the address leads.
  if (!place) return <SkeletonLines label={translate("common.loading")} lines={6} />
  const Screen = getRouter().routes[place.pattern]?.screen
  return Screen ? (
    <ScreenBoundary place={place}>
      <Screen />
    </ScreenBoundary>
  ) : null
}
