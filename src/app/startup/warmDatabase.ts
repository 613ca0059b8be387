import { isNewDevice } from "#data/account/accountSwitch.ts"
import { setDatabaseFactory, syncDatabase } from "#data/sync/syncDatabase.ts"
import { openWebDatabase } from "#data/sync/webDatabase.ts"
import { isSignInPage } from "./signInPage.ts"
import type { GateResult } from "./taskRunner.ts"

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
export const warmDatabase = async (access: Promise<GateResult | null>): Promise<void> => {
  setDatabaseFactory(openWebDatabase)
  if (!isNewDevice || isSignInPage || (await access) === null) warm()
}
