/** A proxy may refuse what the server would take: nginx anything above 1 MB, unless told otherwise. */
import { translate } from "#model/i18n/translate.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"

let isKnown = false

/** Whether something of this page waits for somebody to raise the limit. */
export const hasMetProxyLimit = (): boolean => isKnown

/** Told once on each page: trying again doesn't help. */
export const tellProxyLimit = (): void => {
  if (isKnown) return
  isKnown = true
  showErrorToast(translate("errors.proxyLimit"), {
    id: "proxy-limit",
    duration: Number.POSITIVE_INFINITY,
    closeButton: true,
  })
}
