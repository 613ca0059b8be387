import { translate } from "#model/i18n/translate.ts"

/** Who is speaking, above everything that stands in the way of the notes. */
export const AccessBrand = () => (
  <div data-access-brand="" className="flex items-center gap-2.5">
    <img src="/app/logo.png" alt="" width={34} height={34} className="dark:invert" />
    <span lang="en" className="text-base/6 font-semibold tracking-tight">
      morvi-os
    </span>
    <span className="rounded-full px-1.5 text-[11px] leading-4 text-muted-foreground inset-ring inset-ring-border">
      {translate("brand.beta")}
    </span>
  </div>
)
