/**
 * Keeps a test worker, and the browsers and servers that it starts, on two cores. If they may move
 * between all cores, the tests take a tenth longer.
 */
import { execFileSync } from "node:child_process"
import { cpus } from "node:os"

const count = cpus().length
// Several runs at once, each with few workers, would otherwise share the same cores while others are idle.
const first = (2 * (process.ppid + Number(process.env.VITEST_POOL_ID))) % count

try {
  const cores = `${first},${(first + 1) % count}`
  execFileSync("taskset", ["-acp", cores, String(process.pid)], { stdio: "ignore" })
} catch {
  // Without Linux, or with fewer cores than it says, the worker stays free.
}
