/** What takes long begins at once, while the browser reads the application. */
import "./styles/app.css"
import { setShellUpgradeState } from "#data/api/clientVersion.ts"
import { checkAccess } from "./startup/checkAccess.ts"
import { signedIn } from "./startup/signInPage.ts"
import { warmDatabase } from "./startup/warmDatabase.ts"

// A shell may tell of its own update at any time, also while the first request is on its way.
Object.assign(globalThis, { morviUpgradeState: setShellUpgradeState })

const start = async (): Promise<void> => {
  const access = signedIn().then(checkAccess)
  void warmDatabase(access)
  const { startApplication } = await import("./application.ts")
  startApplication(access)
}

void start()
