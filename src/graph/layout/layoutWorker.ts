/** The worker that computes the layout. The page must not import this file. */
import type { LayoutWorkerMessage } from "./layoutMessages.ts"
import { createLayoutSession } from "./layoutSession.ts"

const receive = createLayoutSession({
  post: reply => postMessage(reply, { transfer: [reply.positions.buffer] }),
  later: (run, ms) => {
    const timer = setTimeout(run, ms)
    return () => clearTimeout(timer)
  },
})

addEventListener("message", ({ data }: MessageEvent<LayoutWorkerMessage>) => receive(data))
