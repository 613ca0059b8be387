/** As long as browsers allow. */
const cookieAge = 400 * 24 * 60 * 60

/** An empty value removes it. Without cookies nothing happens. */
export const writeCookie = (name: string, value: string, path: string): void => {
  if (typeof document === "undefined") return
  const secure = location.protocol === "https:" ? "; Secure" : ""
  const age = value ? cookieAge : 0
  try {
    // biome-ignore lint/suspicious/noDocumentCookie: the cookie store is missing in some browsers.
    document.cookie = `${name}=${value}; Path=${path}; Max-Age=${age}; SameSite=Lax${secure}`
  } catch {}
}
