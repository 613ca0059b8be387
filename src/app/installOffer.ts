import { emitEvent } from "#model/events/eventsBus.ts"
import { createListeners } from "#shared/lib/listeners.ts"

/**
 * The browser's offer to install the application. It comes only once, and can be accepted later.
 */
let offer: Event | null = null
const listeners = createListeners()

export const installOffer = (): Event | null => offer
export const onInstallOffer = listeners.add

const setOffer = (next: Event | null): void => {
  offer = next
  listeners.tell()
}

let capturing = false

export const captureInstallOffer = (): void => {
  if (capturing) return
  capturing = true
  addEventListener("beforeinstallprompt", event => {
    event.preventDefault()
    setOffer(event)
  })
  addEventListener("appinstalled", () => {
    setOffer(null)
    emitEvent("app.installed", {})
  })
}
