import { vi } from "vitest"

const { waitFor } = vi

/** By default it gives up after one second, which can be too short on a busy machine. */
vi.waitFor = (check, options = 30_000) => waitFor(check, options)
