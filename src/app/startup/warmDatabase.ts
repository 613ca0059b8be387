import { readDbOwner } from "#data/account/accountSwitch.ts"
import { setDatabaseFactory, syncDatabase } from "#data/sync/syncDatabase.ts"
import { openWebDatabase } from "#data/sync/webDatabase.ts"
import type { GateResult } from "./taskRunner.ts"

let isWarm = false

const warm = (): void => {
  isWarm = true
  try {
    void syncDatabase.database
  } catch {
    // The open meets the same failure, and knows what to do about it.
  }
}

/**
 * The database's worker takes longer to start than all the rest, so it does while the browser still
 * reads the application: at once on a device that holds somebody's notes, and on any other as soon as
 * the server lets the user in.
 */
export const warmDatabase = async (access: Promise<GateResult | null>): Promise<void> => {
  setDatabaseFactory(openWebDatabase)
  if (readDbOwner() !== null || (await access) === null) warm()
}

/** At a gate nobody may use the database, and other tabs may want it. */
export const coolDatabase = async (): Promise<void> => {
  if (isWarm) await syncDatabase.close()
}
