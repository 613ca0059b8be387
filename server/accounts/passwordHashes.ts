/** Computing a password keeps its thread busy. The server leaves that to `passwordWorker.ts`. */
import { scryptSync, timingSafeEqual } from "node:crypto"
import { hashSync, verifySync } from "@node-rs/argon2"

/**
 * Passwords are stored as salted hashes that take some 20 ms each, so that guessing is slow. `memoryCost`
 * is in KiB.
 */
const cost = { memoryCost: 19_456, timeCost: 5, parallelism: 1 }

export const computeHash = (password: string): string => hashSync(password.normalize("NFKC"), cost)

/** Accounts of 2026 have hashes by scrypt until their next sign-in. */
export const isOldHash = (stored: string): boolean => !stored.startsWith("$")

const matchesOldHash = (password: string, stored: string): boolean => {
  const [salt, key] = stored.split(":").map(part => Buffer.from(part, "base64"))
  const cost = { N: 16_384, r: 8, p: 5, maxmem: 64 * 1024 * 1024 }
  return timingSafeEqual(scryptSync(password, salt!, 32, cost), key!)
}

export const matchesHash = (password: string, stored: string): boolean => {
  const text = password.normalize("NFKC")
  return isOldHash(stored) ? matchesOldHash(text, stored) : verifySync(stored, text)
}
