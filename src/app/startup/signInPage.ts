import { forgetCachedAccount } from "#data/account/account.ts"
import { dropNamelessTexts } from "#data/saving/leftRecords.ts"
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
  const field = signIn!.querySelector<HTMLInputElement>("[name=password]")
  if (!button || !field) return
  button.hidden = false
  button.onclick = () => {
    const isShown = field.type === "text"
    field.type = isShown ? "password" : "text"
    button.ariaPressed = String(!isShown)
  }
}

/** Sends the form and shows what the server has to say about it; true once somebody is signed in. */
const send = async (form: HTMLFormElement): Promise<boolean> => {
  const body = new URLSearchParams([...new FormData(form)] as [string, string][])
  const answer = await fetch(form.action, { method: "POST", body, redirect: "manual" })
  if (answer.type === "opaqueredirect") return true
  const page = new DOMParser().parseFromString(await answer.text(), "text/html")
  // Fails for what a proxy says in the place of the server.
  const main = page.querySelector("#sign-in > main")!
  const next = main.querySelector<HTMLElement>("[autofocus]")!
  signIn!.replaceChildren(main)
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
