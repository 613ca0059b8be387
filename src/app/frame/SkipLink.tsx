import { translate } from "#model/i18n/translate.ts"
import { enterOutline } from "#outline/selection/selectionKeys.ts"
import { Button } from "#shared/controls/Button.tsx"
import { attributeSelector } from "#shared/lib/domAttributes.ts"

const focusable = "a[href], button:enabled, input:enabled, [tabindex='0']"

/** A day without a note has the button with which it begins in the text's place. */
const skipToText = (): void => {
  const page = document.querySelector(attributeSelector("scroll"))
  if (page?.querySelector(attributeSelector("outline")) && enterOutline("main")) return
  const start = page?.querySelector<HTMLElement>("[data-start-writing]:enabled")
  const target = start ?? page?.querySelector<HTMLElement>(focusable)
  target?.focus()
}

/** The first stop of the Tab key, which would meet dozens of others before the text. */
export const SkipLink = () => (
  <Button look="primary" className="fixed top-3 left-3 z-50 not-focus:sr-only" onClick={skipToText}>
    {translate("appSidebar.skipToText")}
  </Button>
)
