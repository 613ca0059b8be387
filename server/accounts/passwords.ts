import { type ScryptOptions, scrypt, timingSafeEqual } from "node:crypto"
import { promisify } from "node:util"
import { hash, verify } from "@node-rs/argon2"
import { createTurns } from "../fairness/fairShares.ts"

/**
 * Passwords are stored as salted hashes that take some 20 ms each, so that guessing is slow. `memoryCost`
 * is in KiB.
 */
const cost = { memoryCost: 19_456, timeCost: 5, parallelism: 1 }

/** Passwords are computed by the threads that also read files, so that half of them stay free. */
const places = ["first", "second"] as const
const turns = createTurns()
const inTurn = <T>(work: () => Promise<T>): Promise<T> =>
  turns.take(turns.waiting(places[0]) > turns.waiting(places[1]) ? places[1] : places[0], work)

export const hashPassword = (password: string): Promise<string> =>
  inTurn(() => hash(password.normalize("NFKC"), cost))

const derive = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt)

/** Accounts of 2026 have hashes by scrypt until their next sign-in. */
export const isOldHash = (stored: string): boolean => !stored.startsWith("$")

const checkOldHash = async (password: string, stored: string): Promise<boolean> => {
  const [salt, key] = stored.split(":").map(part => Buffer.from(part, "base64"))
  const cost = { N: 16_384, r: 8, p: 5, maxmem: 64 * 1024 * 1024 }
  return timingSafeEqual(await derive(password, salt!, 32, cost), key!)
}

export const checkPassword = (password: string, stored: string): Promise<boolean> => {
  const check = isOldHash(stored) ? checkOldHash : (text: string) => verify(stored, text)
  return inTurn(() => check(password.normalize("NFKC"), stored))
}
