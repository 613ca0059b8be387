import { type ScryptOptions, scrypt, timingSafeEqual } from "node:crypto"
import { promisify } from "node:util"
import { hash, verify } from "@node-rs/argon2"

/** Passwords are kept salted, and slow to guess: each takes some 20 ms. `memoryCost` is in KiB. */
const cost = { memoryCost: 19_456, timeCost: 5, parallelism: 1 }

export const hashPassword = (password: string, salt?: Buffer): Promise<string> =>
  hash(password.normalize("NFKC"), { ...cost, ...(salt && { salt }) })

const derive = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt)

/** Accounts of 2026 have a salt and a key made by scrypt, until their next sign-in. */
export const isOldHash = (stored: string): boolean => !stored.startsWith("$")

const deriveOld = (password: string, salt: Buffer): Promise<Buffer> =>
  derive(password, salt, 32, { N: 16_384, r: 8, p: 5, maxmem: 64 * 1024 * 1024 })

const checkOldHash = async (password: string, stored: string): Promise<boolean> => {
  const [salt, key] = stored.split(":").map(part => Buffer.from(part, "base64"))
  return timingSafeEqual(await deriveOld(password, salt!), key!)
}

export const checkPassword = (password: string, stored: string): Promise<boolean> => {
  const check = isOldHash(stored) ? checkOldHash : (text: string) => verify(stored, text)
  return check(password.normalize("NFKC"), stored)
}

const digitsOf = (stored: string): { salt: string; digits: string } => {
  const [salt = "", digits = ""] = stored.split(isOldHash(stored) ? ":" : "$").slice(-2)
  return { salt, digits }
}

const hintDigits = 2

/**
 * Tells whether somebody has mistyped a password, and says too little to find it by trying: of thousands
 * that one can think of, some fit by chance.
 */
export const passwordHint = (stored: string): string => {
  const { salt, digits } = digitsOf(stored)
  return `${salt}${isOldHash(stored) ? ":" : "$"}${digits.slice(0, hintDigits)}`
}

/** The password's hash; null when the hint is of another one. */
export const hashByHint = async (password: string, hint: string): Promise<string | null> => {
  const [salt = "", digits = "", ...rest] = hint.split(/[$:]/)
  const bytes = Buffer.from(salt, "base64")
  if (bytes.length !== 16 || digits.length !== hintDigits || rest.length > 0) return null
  if (hint.includes(":")) {
    const key = await deriveOld(password.normalize("NFKC"), bytes)
    return key.toString("base64").startsWith(digits) ? hashPassword(password) : null
  }
  const stored = await hashPassword(password, bytes)
  return digitsOf(stored).digits.startsWith(digits) ? stored : null
}
