import { beforeEach, type RunnerTask } from "vitest"
import { beginAnew } from "./beginAnew.ts"

const runsAlone = (task: RunnerTask | undefined): boolean =>
  !task || (!task.concurrent && runsAlone(task.suite))

beforeEach(({ onTestFailed, task }) => {
  // Tests that run at once share the server, too.
  if (runsAlone(task)) onTestFailed(beginAnew)
})
