import { type ScryptOptions, scrypt, timingSafeEqual } from "node:crypto"
import { promisify } from "node:util"
import { hash, verify } from "@node-rs/argon2"

/**
 * Passwords are stored as salted hashes that take some 20 ms each, so that guessing is slow. `memoryCost`
 * is in KiB.
 */
const cost = { memoryCost: 19_456, timeCost: 5, parallelism: 1 }

export const hashPassword = (password: string): Promise<string> =>
  hash(password.normalize("NFKC"), cost)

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
  return check(password.normalize("NFKC"), stored)
}
