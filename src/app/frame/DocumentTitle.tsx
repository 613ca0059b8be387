/*
 * Keeps the title of the browser tab in step with the address and the stored objects, and draws
 * nothing itself.
 */
import { useLayoutEffect } from "react"
import { useLocationHref } from "#core/navigation/routes/router.ts"
import { documentTitle } from "#core/navigation/routes/routeTitles.ts"
import { useStoredClasses } from "#data/rows/definitionStores.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"

export const DocumentTitle = () => {
  useLanguage()
  // A list of notes is called what its class is.
  useStoredClasses()
  const href = useLocationHref()
  const title = useOutlineStore(({ objects }) => documentTitle(href, objects))
  // Runs again only for a different title string, so other changes to the objects leave the
  // document alone.
  useLayoutEffect(() => {
    document.title = title
  }, [title])
  return null
}
