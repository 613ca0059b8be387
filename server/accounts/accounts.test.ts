/*
 * Runs sign-ins against a real store in a temporary folder that both tests share, with accounts
 * planted by handing `createAccount` a ready-made hash, which it stores as given.
 */
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterAll, expect, test } from "vitest"
import { openStore } from "../store/openStore.ts"
import { createAccount, signIn } from "./accounts.ts"

const folder = mkdtempSync(join(tmpdir(), "morvi-passwords-"))
const store = openStore(folder)
afterAll(() => {
  store.close()
  rmSync(folder, { recursive: true, force: true })
})

/** The hash of "Straße 1", as servers of 2026 stored it. */
const oldHash = "MDEyMzQ1Njc4OWFiY2RlZg==:TVjTYCY43jHcC7ImJruig0p6W012hRnM92RVxy4ml8k="

test("an account of 2026 still opens by its password alone, and is kept the new way from then on", async () => {
  const account = createAccount(store, { name: "Ann", password: oldHash }, "en")
  // Has no WHERE, so it reads Ann's row only while hers is the sole account: this test must stay
  // ahead of the one that adds others.
  const stored = store.db.prepare("SELECT password FROM accounts").pluck()
  expect(await signIn(store, "Ann", "Strasse 1")).toEqual({ problem: "wrong_password" })
  expect(stored.get()).toBe(oldHash)
  // The first round checks the scrypt hash and replaces it; the second has to pass against the
  // argon2id hash just written.
  for (const _ of ["first", "later"]) {
    expect(await signIn(store, "Ann", "Straße 1")).toEqual({ account })
    expect(stored.get()).toMatch(/^\$argon2id\$/)
  }
  expect(await signIn(store, "Ann", "Strasse 1")).toEqual({ problem: "wrong_password" })
})

test("a damaged password fails its own sign-ins, and those that wait behind them go on", async () => {
  createAccount(store, { name: "Bob", password: "" }, "en")
  createAccount(store, { name: "Cy", password: oldHash }, "en")
  // `rejects` is attached at once, so no rejection goes unhandled while Cy's sign-ins are being
  // started.
  const damaged = [1, 2].map(() => expect(signIn(store, "Bob", "any")).rejects.toThrow())
  // Both calls read Cy's row before their first await, so both check the old hash and each writes
  // a renewal.
  const others = [1, 2].map(() => signIn(store, "Cy", "Straße 1"))
  await Promise.all(damaged)
  expect(await Promise.all(others)).toMatchObject([1, 2].map(() => ({ account: { name: "Cy" } })))
})
