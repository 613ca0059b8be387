import { translate } from "#model/i18n/translate.ts"
import { enterOutline } from "#outline/selection/selectionKeys.ts"
import { Button } from "#shared/controls/Button.tsx"
import { attributeSelector } from "#shared/lib/domAttributes.ts"

const focusable = "a[href], button:enabled, input:enabled, [tabindex='0']"

const skipToText = (): void => {
  const page = document.querySelector(attributeSelector("scroll"))
  const isText = page?.querySelector(attributeSelector("outline"))
  if (!isText || !enterOutline("main")) page?.querySelector<HTMLElement>(focusable)?.focus()
}

/** The first stop of the Tab key, which would meet dozens of others before the text. */
export const SkipLink = () => (
  <Button look="primary" className="fixed top-3 left-3 z-50 not-focus:sr-only" onClick={skipToText}>
    {translate("appSidebar.skipToText")}
  </Button>
)
