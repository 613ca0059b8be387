/** A thread that computes passwords, one after another. */
import { parentPort } from "node:worker_threads"
import { computeHash, matchesHash } from "./passwordHashes.ts"
import type { PasswordTask } from "./passwords.ts"

parentPort!.on("message", ({ password, stored }: PasswordTask) =>
  parentPort!.postMessage(
    stored === undefined ? computeHash(password) : matchesHash(password, stored),
  ),
)
