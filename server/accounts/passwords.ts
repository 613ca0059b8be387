import { type ScryptOptions, scrypt, timingSafeEqual } from "node:crypto"
import { promisify } from "node:util"
import { hash, verify } from "@node-rs/argon2"

/** Passwords are kept salted, and slow to guess: each takes some 20 ms. `memoryCost` is in KiB. */
const cost = { memoryCost: 19_456, timeCost: 5, parallelism: 1 }

export const hashPassword = (password: string): Promise<string> =>
  hash(password.normalize("NFKC"), cost)

const derive = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt)

/** Accounts of 2026 have a salt and a key made by scrypt, until their next sign-in. */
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
