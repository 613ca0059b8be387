import { forgetCachedAccount } from "#data/account/account.ts"
import { readDbOwner } from "#data/account/accountSwitch.ts"
import { dropTextsWithoutUser } from "#data/saving/textRecords.ts"
import { nameKey } from "#exchange/serverTerms.ts"
import type { Language } from "#model/i18n/languages.ts"
import { markBooted } from "#shared/lib/platform.ts"
import { postToShell } from "#shared/lib/shellMessages.ts"
import { showDeviceIn } from "./languageChoice.ts"

/**
 * The server's sign-in page is the application's page with a form. While the user fills that in,
 * the application's code is loaded and the database opened; after signing in, it continues in the
 * same page.
 */
const signIn = document.getElementById("sign-in")

export const isSignInPage = signIn !== null

/**
 * Adds a button that shows the password, since a typing error would lock the user out of a new
 * account.
 */
const offerPassword = (): void => {
  const button = signIn!.querySelector<HTMLButtonElement>("[data-reveal]")
  const field = signIn!.querySelector<HTMLInputElement>("[data-password]")
  if (!button || !field) return
  button.hidden = false
  button.onclick = () => {
    const isShown = field.type === "text"
    field.type = isShown ? "password" : "text"
    button.ariaPressed = String(!isShown)
  }
}

/**
 * Before an account is created, shows the typed password and a warning: neither a mistyped password
 * nor the notes of a lost account could be recovered.
 */
const showBeforeCreating = (typed: FormDataEntryValue | null, name: FormDataEntryValue | null) => {
  const password = signIn!.querySelector<HTMLInputElement>("[data-typed-password] input")
  if (password && typeof typed === "string") {
    password.value = typed
    password.readOnly = true
    signIn!.querySelector("[data-again]")?.remove()
  }
  const notes = signIn!.querySelector<HTMLElement>("[data-device-notes]")
  const owner = readDbOwner()?.displayName
  if (notes && owner) notes.hidden = nameKey(owner) !== nameKey(String(name))
}

/** Sends the form and shows the server's answer. True when the user is signed in. */
const send = async (form: HTMLFormElement, button: HTMLButtonElement | null): Promise<boolean> => {
  const fields = new FormData(form)
  const isLanguage = button?.name === "show"
  if (isLanguage) fields.set(button.name, button.value)
  const typed = form.querySelector<HTMLInputElement>("[data-password]")!
  const body = new URLSearchParams([...fields] as [string, string][])
  const answer = await fetch(form.action, { method: "POST", body, redirect: "manual" })
  if (answer.type === "opaqueredirect") return true
  const page = new DOMParser().parseFromString(await answer.text(), "text/html")
  // Throws if the answer isn't a page of our server, but of a proxy.
  const main = page.querySelector("#sign-in > main")!
  const next = main.querySelector<HTMLElement>("[autofocus]")!
  signIn!.replaceChildren(main)
  // With a ticket, the password was typed again already, and differently.
  const isTypedAgain = fields.has("ticket") && !typed.readOnly
  showBeforeCreating(isTypedAgain ? null : typed.value, fields.get("name"))
  offerPassword()
  document.title = page.title
  if (isLanguage) {
    const { value } = button
    signIn!.querySelector<HTMLInputElement>("[data-password]")!.value = typed.value
    signIn!.querySelector<HTMLElement>(`[name=show][value=${value}]`)!.focus()
    signIn!.lang = value
    showDeviceIn(value as Language)
  } else next.focus()
  return false
}

/** Resolves when the user is signed in; at once on every other page. */
export const signedIn = async (): Promise<void> => {
  if (!signIn) return
  dropTextsWithoutUser()
  offerPassword()
  // For a native shell this page is the sign-in card, which it must not cover or take for a
  // failure.
  postToShell({ type: "gate", gate: "login" })
  markBooted()
  const target = await new Promise<string>(resolve =>
    signIn.addEventListener("submit", async event => {
      event.preventDefault()
      const form = event.target as HTMLFormElement
      if (form.ariaBusy) return
      form.ariaBusy = "true"
      try {
        if (await send(form, event.submitter as HTMLButtonElement | null))
          resolve(form.querySelector<HTMLInputElement>("[name=redirect]")!.value)
      } catch {
        // Lets the browser send the form and show the error. Its back button may restore this page,
        // so the form has to work again.
        form.ariaBusy = null
        form.submit()
      }
    }),
  )
  forgetCachedAccount()
  history.replaceState(null, "", target)
  signIn.remove()
}
