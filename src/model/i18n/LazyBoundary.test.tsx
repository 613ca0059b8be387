// @vitest-environment happy-dom
import { act, Component, lazy, type ReactNode } from "react"
import { createRoot } from "react-dom/client"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { LazyBoundary } from "./LazyBoundary.tsx"

vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)

/**
 * Stands in for a boundary further out: it catches what `LazyBoundary` throws again while
 * rendering, and shows the message as text.
 */
class Outer extends Component<{ children: ReactNode }, { caught?: Error }> {
  override state: { caught?: Error } = {}
  static getDerivedStateFromError(caught: Error) {
    return { caught }
  }
  override render() {
    return this.state.caught ? `outer: ${this.state.caught.message}` : this.props.children
  }
}

let container: HTMLElement
let draw: (screen: ReactNode) => Promise<void>

beforeEach(() => {
  // React logs errors even when a boundary catches them, which would fill the test output.
  vi.spyOn(console, "error").mockImplementation(() => {})
  container = document.createElement("div")
  const root = createRoot(container)
  // Draws into the same root each time, so the boundary keeps its state between draws. The async
  // `act` also waits for the rejected import and the notice's effect.
  draw = screen =>
    act(async () =>
      root.render(
        <Outer>
          <LazyBoundary fallback="loading">{screen}</LazyBoundary>
        </Outer>,
      ),
    )
})
afterEach(() => {
  vi.restoreAllMocks()
})

/**
 * Makes a new lazy component per call, since React keeps the rejected result of an old one.
 */
const failing = (message: string) => {
  const Screen = lazy(() => Promise.reject(new Error(message)))
  return <Screen />
}

test("a screen whose file is gone shows the notice, and can be drawn again", async () => {
  // Never settles, so the fallback stays on the page.
  const Waiting = lazy(() => new Promise<never>(() => {}))
  await draw(<Waiting />)
  expect(container.textContent).toBe("loading")
  await draw(failing("Failed to fetch dynamically imported module: /app/assets/x.js"))
  expect(container.querySelector("[data-module-load-error] button")).not.toBeNull()
  // Other children than before clear the failure, without a click on the button.
  await draw(<p>there</p>)
  expect(container.textContent).toBe("there")
})

test("any other error reaches the outer boundary", async () => {
  // The message doesn't look like a failed module load, so no notice is drawn.
  await draw(failing("a bug"))
  expect(container.textContent).toBe("outer: a bug")
})
