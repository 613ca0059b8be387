import { createHash } from "node:crypto"

/**
 * While somebody types a name and a password, a browser can run the application behind the page. It
 * shows what it has run only to a script that goes there, so this one sends the form in the browsers
 * that do so; in all others, or when the request fails, the form needs no script.
 */
const script = `if (HTMLScriptElement.supports?.("speculationrules")) {
  addEventListener("submit", async event => {
    event.preventDefault()
    const form = event.target
    if (form.ariaBusy) return
    form.ariaBusy = "true"
    const body = new URLSearchParams(new FormData(form))
    try {
      const answer = await fetch(form.action, { method: "POST", body, redirect: "manual" })
      // Until the page has gone the form stays busy: another sign-in would end the session of this one.
      if (answer.type === "opaqueredirect") return location.assign(form.elements.redirect.value)
      const page = new DOMParser().parseFromString(await answer.text(), "text/html")
      const main = page.querySelector("main")
      // Fails for what a proxy says in the place of the server: the browser shows that.
      const field = main.querySelector("[autofocus]")
      document.querySelector("main").replaceWith(main)
      document.title = page.title
      field.focus()
    } catch {
      form.submit()
    }
  })
}`

/** `target`: where the sign-in leads. */
const rulesFor = (target: string): string => {
  const rules = { prerender: [{ urls: [target], eagerness: "immediate" }] }
  // The address may hold what would end the script.
  return JSON.stringify(rules).replaceAll("<", "\\u003c")
}

/** What the policy of the page has to let through; beside a hash, browsers run no rules without one. */
export const signInScriptSources = (target: string): string =>
  [rulesFor(target), script]
    .map(text => `'sha256-${createHash("sha256").update(text).digest("base64")}'`)
    .join(" ")

export const signInScript = (target: string): string =>
  `<script type="speculationrules">${rulesFor(target)}</script>\n<script>${script}</script>`
