import { beforeEach } from "vitest"
import { beginAnew } from "./beginAnew.ts"

beforeEach(({ onTestFailed, task }) => {
  // Tests that run at once share the server, too.
  if (!task.concurrent) onTestFailed(beginAnew)
})
