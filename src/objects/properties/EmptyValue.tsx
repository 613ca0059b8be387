import { Plus } from "lucide-react"
import { translate } from "#model/i18n/translate.ts"

/** The look of a value, and of the button that edits it. */
export const valueClass =
  "group/value inline-flex min-h-7 max-w-full items-center gap-1.5 rounded-sm px-1.5 text-start touch:min-w-11"

/** What stands in place of a value that is not there; the pointer learns what a press would do. */
export const EmptyValue = ({ hint }: { readonly hint?: string }) => (
  <span className="text-muted-foreground">
    <span className={hint && "group-hover/value:hidden group-focus-visible/value:hidden"}>
      {translate("propertyList.empty")}
    </span>
    {hint && (
      <span className="hidden items-center gap-1 whitespace-nowrap group-hover/value:inline-flex group-focus-visible/value:inline-flex">
        <Plus aria-hidden className="size-3.5" />
        {hint}
      </span>
    )}
  </span>
)
