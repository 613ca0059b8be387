/**
 * While somebody types the address, a browser may already run the page. Until it shows the browser starts
 * none of its workers, and so no database.
 */
export const pageShown = async (): Promise<void> => {
  if (!("prerendering" in document) || !document.prerendering) return
  await new Promise(resolve =>
    document.addEventListener("prerenderingchange", resolve, { once: true }),
  )
}
