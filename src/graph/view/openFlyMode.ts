import { registerPreload } from "#core/navigation/dialogs/lazyComponents.tsx"
import { reporter } from "#shared/lib/reporter.ts"

const load = () => import("./useFlight.ts")

registerPreload(load)

/** Opens the graph and begins a flight, from any page. */
export const openFlyMode = async (): Promise<void> => {
  try {
    const { startFly } = await load()
    startFly()
  } catch (error) {
    reporter.reportError(error, { where: "graph.startFly" })
  }
}
