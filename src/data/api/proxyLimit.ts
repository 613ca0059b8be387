/**
 * A proxy may refuse requests that the server would take: unless configured otherwise, nginx
 * refuses everything above 1 MB.
 */
import { translate } from "#model/i18n/translate.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"

let isKnown = false

/** Whether an upload of this page waits until somebody raises the proxy's limit. */
export const hasMetProxyLimit = (): boolean => isKnown

/** Shown only once per page, since trying again doesn't help. */
export const tellProxyLimit = (): void => {
  if (isKnown) return
  isKnown = true
  showErrorToast(translate("errors.proxyLimit"), {
    id: "proxy-limit",
    duration: Number.POSITIVE_INFINITY,
    closeButton: true,
  })
}
