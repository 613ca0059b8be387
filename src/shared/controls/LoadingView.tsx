import { translate } from "#model/i18n/translate.ts"

/** Stands in place of a view whose code is on its way. */
export const LoadingView = () => (
  <p
    role="status"
    className="skeleton grid h-full flex-1 place-items-center text-compact text-muted-foreground"
  >
    {translate("graphTools.loadingView")}
  </p>
)
