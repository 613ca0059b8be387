/**
 * While somebody signs in, browsers may already run the application behind the sign-in page. It shows to
 * nobody who didn't get in; until then there is nobody to ask the server for, and the browser starts none
 * of its workers.
 */
export const isPrerendering = (): boolean => "prerendering" in document && !!document.prerendering

/** At once in a page that was opened in front of somebody. */
export const pageShown = async (): Promise<void> => {
  if (!isPrerendering()) return
  await new Promise(resolve =>
    document.addEventListener("prerenderingchange", resolve, { once: true }),
  )
}
