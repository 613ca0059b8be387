import { createHash } from "node:crypto"

/**
 * While somebody types a name and a password, a browser can run the application behind the page. It
 * shows what it has run only to a script that goes there, so this one sends the form in the browsers
 * that do so; in all others, or when the request fails, the form needs no script.
 */
const script = `if (HTMLScriptElement.supports?.("speculationrules")) {
  let isSent = false
  addEventListener("submit", async event => {
    event.preventDefault()
    if (isSent) return
    isSent = true
    const form = event.target
    const body = new URLSearchParams(new FormData(form))
    try {
      const answer = await fetch(form.action, { method: "POST", body, redirect: "manual" })
      if (answer.type === "opaqueredirect") return location.assign(form.elements.redirect.value)
      const page = new DOMParser().parseFromString(await answer.text(), "text/html")
      document.title = page.title
      document.querySelector("main").replaceWith(page.querySelector("main"))
      document.querySelector("[autofocus]").focus()
    } catch {
      form.submit()
    } finally {
      isSent = false
    }
  })
}`

/** What the policy of the page has to let through. */
export const signInScriptSource = `'sha256-${createHash("sha256").update(script).digest("base64")}' 'inline-speculation-rules'`

/** `target`: where the sign-in leads. */
export const signInScript = (target: string): string => {
  const rules = { prerender: [{ urls: [target], eagerness: "immediate" }] }
  // The address may hold what would end the script.
  const text = JSON.stringify(rules).replaceAll("<", "\\u003c")
  return `<script type="speculationrules">${text}</script>\n<script>${script}</script>`
}
