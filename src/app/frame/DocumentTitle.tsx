import { useLayoutEffect } from "react"
import { documentTitle } from "#core/navigation/routeTitles.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { useLocationHref } from "./useLocationHref.ts"

export const DocumentTitle = () => {
  useLanguage()
  const href = useLocationHref()
  const title = useOutlineStore(({ objects }) => documentTitle(href, objects))
  useLayoutEffect(() => {
    document.title = title
  }, [title])
  return null
}
