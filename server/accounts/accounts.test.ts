import { randomUUID } from "node:crypto"
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterAll, expect, test } from "vitest"
import { openStore } from "../store/openStore.ts"
import { createAccount, restoreAccount, signIn } from "./accounts.ts"
import { findDeviceAccount } from "./keptAccounts.ts"
import { checkPassword, hashByHint, hashPassword, passwordHint } from "./passwords.ts"

const folder = mkdtempSync(join(tmpdir(), "morvi-passwords-"))
const store = openStore(folder)
afterAll(() => {
  store.close()
  rmSync(folder, { recursive: true, force: true })
})

/** Of "Straße 1", as servers of 2026 have stored it. */
const oldHash = "MDEyMzQ1Njc4OWFiY2RlZg==:TVjTYCY43jHcC7ImJruig0p6W012hRnM92RVxy4ml8k="

test("an account of 2026 still opens by its password alone, and is kept the new way from then on", async () => {
  const account = createAccount(store, { name: "Ann", password: oldHash }, "en")
  const stored = store.db.prepare("SELECT password FROM accounts").pluck()
  expect(await signIn(store, "Ann", "Strasse 1")).toEqual({ problem: "wrong_password" })
  expect(stored.get()).toBe(oldHash)
  for (const _ of ["first", "later"]) {
    expect(await signIn(store, "Ann", "Straße 1")).toEqual({ account })
    expect(stored.get()).toMatch(/^\$argon2id\$/)
  }
  expect(await signIn(store, "Ann", "Strasse 1")).toEqual({ problem: "wrong_password" })
})

test("whoever knows the password is known by its hint, however it was stored", async () => {
  for (const stored of [oldHash, await hashPassword("Straße 1", Buffer.alloc(16, 7))]) {
    const hint = passwordHint(stored)
    expect(hint.length).toBeLessThan(30)
    const hashed = await hashByHint("Straße 1", hint)
    expect(await checkPassword("Straße 1", String(hashed))).toBe(true)
    expect(await hashByHint("Strasse 1", hint)).toBeNull()
  }
})

test("nobody opens an account that its owner has back by what anybody can write of a lost one", async () => {
  const [id, spaceId, homeId] = [randomUUID(), randomUUID(), randomUUID()]
  const ids = { id, name: "Eve", spaceId, homeId }
  const hint = passwordHint(await hashPassword("of a stranger"))
  const kept = `.${Buffer.from(JSON.stringify({ ...ids, hint })).toString("base64url")}`
  const strangers = await findDeviceAccount(store, kept)!.prove("of a stranger")
  const owners = { ...ids, password: await hashPassword("of Eve") }
  for (const _ of ["once", "twice"]) {
    expect(restoreAccount(store, owners, "en")).toEqual({ id, name: "Eve" })
  }
  expect(restoreAccount(store, strangers!, "en")).toBeNull()
})

test("a damaged password fails its own sign-in, not the server", async () => {
  createAccount(store, { name: "Bob", password: "" }, "en")
  await expect(signIn(store, "Bob", "any")).rejects.toThrow()
})
