import { readDbOwner } from "#data/account/accountSwitch.ts"
import { setDatabaseFactory, syncDatabase } from "#data/sync/syncDatabase.ts"
import { openWebDatabase } from "#data/sync/webDatabase.ts"

let isWarm = false

/**
 * The database's worker takes longer to start than all the rest. On a device that holds somebody's
 * notes it does so while the browser still reads the application.
 */
export const warmDatabase = (): void => {
  setDatabaseFactory(openWebDatabase)
  isWarm = readDbOwner() !== null
  try {
    if (isWarm) void syncDatabase.database
  } catch {
    // The open meets the same failure, and knows what to do about it.
  }
}

/** At a gate nobody may use the database, and other tabs may want it. */
export const coolDatabase = async (): Promise<void> => {
  if (isWarm) await syncDatabase.close()
}
