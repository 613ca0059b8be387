/** False only when the browser knows that it has no network. */
export const isBrowserOnline = (): boolean =>
  typeof navigator === "undefined" || navigator.onLine !== false

/** Returns the function that ends the subscription. */
export const onBrowserNetwork = (event: "online" | "offline", listener: () => void) => {
  if (typeof addEventListener !== "function") return () => {}
  addEventListener(event, listener)
  return () => removeEventListener(event, listener)
}
