/** What takes long begins at once, while the browser reads the application. */
import "./styles/app.css"
import { cachedAccount, fetchAccount } from "#data/account/account.ts"
import { isNewDevice } from "#data/account/accountSwitch.ts"
import { setShellUpgradeState } from "#data/api/clientVersion.ts"
import { chooseStoragePlace } from "#data/open/storagePlace.ts"
import { setDatabaseFactory, syncDatabase } from "#data/sync/syncDatabase.ts"
import { openWebDatabase } from "#data/sync/webDatabase.ts"
import { isSignInPage, signedIn } from "./startup/signInPage.ts"
import type { GateResult } from "./startup/taskRunner.ts"

const warm = (): void => {
  try {
    void syncDatabase.database
  } catch {
    // The open meets the same failure, and knows what to do about it.
  }
}

/**
 * The database's worker takes longer to start than all the rest, so it does while the browser still
 * reads the application: at once on a device that holds somebody's notes or on the sign-in page, and
 * on any other as soon as the server lets the user in.
 */
const warmDatabase = async (access: Promise<GateResult | null>): Promise<void> => {
  if (!isNewDevice || isSignInPage || (await access) === null) warm()
}

/** Null when the notes may open. Every answer, or none, leads to one of the two. */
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

// A shell may tell of its own update at any time, also while the first request is on its way.
Object.assign(globalThis, { morviUpgradeState: setShellUpgradeState })

const start = async (): Promise<void> => {
  if (!isSecureContext) {
    const { showInsecureScreen } = await import("./gates/InsecureScreen.tsx")
    return showInsecureScreen()
  }
  setDatabaseFactory(openWebDatabase)
  const isPlaceChosen = chooseStoragePlace()
  const access = signedIn().then(checkAccess)
  void isPlaceChosen.then(() => warmDatabase(access))
  const { startApplication } = await import("./startup/boot.ts")
  await isPlaceChosen
  startApplication(access)
}

void start()
