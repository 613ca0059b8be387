// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { beforeEach, expect, test, vi } from "vitest"
import { type DayContentIndicators, useDayContentIndicators } from "./dayContentIndicators.ts"

/**
 * Vitest moves vi.mock above the imports, so the function that it uses has to be created just as
 * early.
 */
const calendarContent = vi.hoisted(() => vi.fn())
vi.mock("#data/api/readEndpoints.ts", () => ({ calendarContent }))
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)

/**
 * The result of the latest render, for the tests to look at.
 */
let shown: DayContentIndicators
/**
 * The stored answers belong to the module and outlive a test. A new version before each test
 * empties them.
 */
let version = 0

const Calendar = ({ ids, enabled = true }: { ids: readonly string[]; enabled?: boolean }) => {
  shown = useDayContentIndicators(JSON.stringify(ids), version, enabled)
  return null
}

const root = createRoot(document.createElement("div"))
/**
 * The async act waits for the effects and the answers that are already settled, so the checks
 * after it see the final state.
 */
const draw = (...ids: string[]) => act(async () => root.render(<Calendar ids={ids} />))

beforeEach(() => {
  version++
  // By default the server says that all the notes it is asked about have text.
  calendarContent.mockReset().mockImplementation(async ({ objectIds }) => ({ ids: objectIds }))
})

test("each set of notes is asked about once, until the data change; none isn't asked about", async () => {
  await act(async () => root.render(<Calendar ids={["a"]} enabled={false} />))
  await draw()
  expect(calendarContent).not.toHaveBeenCalled()
  expect(shown.ids?.size).toBe(0)

  await draw("a")
  await draw("a", "b")
  await draw("a")
  expect([...shown.ids!]).toEqual(["a"])
  // Three draws but two questions: the second "a" is answered from the store.
  expect(calendarContent).toHaveBeenCalledTimes(2)

  version++
  await draw("a")
  expect(calendarContent).toHaveBeenCalledTimes(3)
})

test("twelve answers are kept", async () => {
  // The numbers 0 to 12 make thirteen answers, so the last one pushes out the oldest, "0". "1" is
  // still there, and "0" has to be asked again as the fourteenth question.
  for (let n = 0; n <= 12; n++) await draw(`${n}`)
  await draw("1")
  expect(calendarContent).toHaveBeenCalledTimes(13)
  await draw("0")
  expect(calendarContent).toHaveBeenCalledTimes(14)
})

test("a busy server can be asked again, and a late answer to an old question is left out", async () => {
  calendarContent.mockRejectedValueOnce(new Error("busy"))
  await draw("a")
  expect(shown).toMatchObject({ error: new Error("busy"), ids: undefined })
  await act(async () => shown.retry())
  expect(shown.error).toBeUndefined()
  expect([...shown.ids!]).toEqual(["a"])

  let answerLate = (_: object) => {}
  // The answer is held back until "b" is on the screen. By then the effect for "slow" has been
  // cleaned up, so its result must not be shown.
  calendarContent.mockReturnValueOnce(new Promise(resolve => (answerLate = resolve)))
  await draw("slow")
  await draw("b")
  await act(async () => answerLate({ ids: ["slow"] }))
  expect([...shown.ids!]).toEqual(["b"])
})
