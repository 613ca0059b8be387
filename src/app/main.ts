import "./styles/app.css"
import { setShellUpgradeState } from "#data/api/clientVersion.ts"
import { setDatabaseFactory } from "#data/sync/syncDatabase.ts"
import { openWebDatabase } from "#data/sync/webDatabase.ts"
import { setReloadAfterUpdate } from "#model/i18n/LazyBoundary.tsx"
import { reloadAfterSave } from "./session/saveBeforeLeaving.ts"
import { bootApp } from "./startup/boot.ts"

// A shell may tell of its own update at any time, also while the first request is on its way.
Object.assign(globalThis, { morviUpgradeState: setShellUpgradeState })

setDatabaseFactory(openWebDatabase)
setReloadAfterUpdate(() => void reloadAfterSave())
void bootApp()
