import { forgetCachedAccount } from "#data/account/account.ts"
import { readDbOwner } from "#data/account/accountSwitch.ts"
import { dropNamelessTexts } from "#data/saving/leftRecords.ts"
import { nameKey } from "#exchange/serverTerms.ts"
import { markBooted } from "#shared/lib/platform.ts"
import { postToShell } from "#shared/lib/shellMessages.ts"

/**
 * The server's sign-in page is the application's own with a form before it. While somebody types a name
 * and a password, the application is read and opens the device database; then it goes on in this page.
 */
const signIn = document.getElementById("sign-in")

export const isSignInPage = signIn !== null

/** A mistyped password would lock its owner out of a new account, so it can be looked at. */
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

/** There is no way back from a mistyped password, and none to notes in an account that the server has lost. */
const showBeforeCreating = (typed: FormDataEntryValue | null, name: FormDataEntryValue | null) => {
  const password = signIn!.querySelector<HTMLElement>("[data-typed-password]")
  if (password && typeof typed === "string") {
    password.querySelector("input")!.value = typed
    password.hidden = false
  }
  const notes = signIn!.querySelector<HTMLElement>("[data-device-notes]")
  const owner = readDbOwner()?.displayName
  if (notes && owner) notes.hidden = nameKey(owner) !== nameKey(String(name))
}

/** Sends the form and shows what the server has to say about it; true once somebody is signed in. */
const send = async (form: HTMLFormElement): Promise<boolean> => {
  const fields = new FormData(form)
  const body = new URLSearchParams([...fields] as [string, string][])
  const answer = await fetch(form.action, { method: "POST", body, redirect: "manual" })
  if (answer.type === "opaqueredirect") return true
  const page = new DOMParser().parseFromString(await answer.text(), "text/html")
  // Fails for what a proxy says in the place of the server.
  const main = page.querySelector("#sign-in > main")!
  const next = main.querySelector<HTMLElement>("[autofocus]")!
  signIn!.replaceChildren(main)
  showBeforeCreating(fields.get("password"), fields.get("name"))
  offerPassword()
  document.title = page.title
  next.focus()
  return false
}

/** Resolves at once in every other page. */
export const signedIn = async (): Promise<void> => {
  if (!signIn) return
  dropNamelessTexts()
  offerPassword()
  // To a shell it is the card that led here, which must neither be covered nor taken for broken.
  postToShell({ type: "gate", gate: "login" })
  markBooted()
  const target = await new Promise<string>(resolve =>
    signIn.addEventListener("submit", async event => {
      event.preventDefault()
      const form = event.target as HTMLFormElement
      if (form.ariaBusy) return
      form.ariaBusy = "true"
      try {
        if (await send(form))
          resolve(form.querySelector<HTMLInputElement>("[name=redirect]")!.value)
      } catch {
        // The browser shows what is wrong, and its Back may bring this page as it is now.
        form.ariaBusy = null
        form.submit()
      }
    }),
  )
  forgetCachedAccount()
  history.replaceState(null, "", target)
  signIn.remove()
}
