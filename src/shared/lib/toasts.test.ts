/*
 * Checks that toasts wait in a map by id until setToaster brings a toaster, so a later one
 * replaces an earlier one and a dismissed one drops out.
 */
import { expect, test } from "vitest"
import { dismissToast, setToaster, showErrorToast, showToast } from "./toasts.ts"

test("toasts from before the toaster appear once it is there, each id once", () => {
  showToast("busy", { id: "server-busy" })
  showErrorToast("still busy", { id: "server-busy" })
  dismissToast(showToast("over"))
  const shown: string[] = []
  setToaster({ show: toast => shown.push(`${toast.kind} ${toast.text}`), dismiss: () => {} })
  showToast("now")
  expect(shown).toEqual(["error still busy", "plain now"])
  setToaster(null)
})
