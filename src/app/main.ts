/** Begins the slow steps at once, while the browser still reads the application's code. */
import "./styles/app.css"
import { cachedAccount, fetchAccount } from "#data/account/account.ts"
import { isNewDevice } from "#data/account/accountSwitch.ts"
import { setShellUpgradeState } from "#data/api/clientVersion.ts"
import { chooseStoragePlace } from "#data/open/storagePlace.ts"
import { setDatabaseFactory, syncDatabase } from "#data/sync/syncDatabase.ts"
import { openWebDatabase } from "#data/sync/webDatabase.ts"
import { isChunkLoadError } from "#shared/lib/missingModule.ts"
import { loadChosenTexts } from "./startup/languageChoice.ts"
import { isSignInPage, signedIn } from "./startup/signInPage.ts"
import type { GateResult } from "./startup/taskRunner.ts"

const warm = (): void => {
  try {
    void syncDatabase.database
  } catch {
    // Opening the database will fail in the same way, and handles it.
  }
}

/**
 * Starts the database's worker early, since it takes longest. On a device with notes and on the
 * sign-in page that is at once, elsewhere when the server has let the user in.
 */
const warmDatabase = async (access: Promise<GateResult | null>): Promise<void> => {
  if (!isNewDevice || isSignInPage || (await access) === null) warm()
}

/** Asks the server who is signed in. Null if the notes may open; otherwise the reason why not. */
const checkAccess = async (): Promise<GateResult | null> => {
  try {
    const me = await fetchAccount()
    if (!me) return { gate: "login", me }
    return me.access === "ok" ? null : { gate: me.access, me }
  } catch (error) {
    console.warn("[startup] the server names no account", error)
    return cachedAccount() ? null : { gate: "offline", me: null }
  }
}

// A native shell may report its update at any time, even during the first request.
Object.assign(globalThis, { morviUpgradeState: setShellUpgradeState })

const start = async (): Promise<void> => {
  const texts = loadChosenTexts()
  if (!isSecureContext) {
    const { showInsecureScreen } = await import("./gates/InsecureScreen.tsx")
    await texts
    return showInsecureScreen()
  }
  setDatabaseFactory(openWebDatabase)
  const isPlaceChosen = chooseStoragePlace()
  const access = signedIn().then(checkAccess)
  void isPlaceChosen.then(() => warmDatabase(access))
  const { startApplication } = await import("./startup/boot.ts")
  await Promise.all([isPlaceChosen, texts])
  startApplication(access)
}

void start().catch(error => {
  if (!isChunkLoadError(error)) throw error
  return (globalThis as unknown as { morviLoadAgain(): Promise<void> }).morviLoadAgain()
})
