/*
 * Closes the overlays once a test of the file has failed.
 */
import { afterEach } from "vitest"
import { closeOverlays } from "./sharedDevices.ts"

afterEach(async ({ task }) => {
  if (task.result?.state === "fail") await closeOverlays()
})
