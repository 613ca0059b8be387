import { useEffect } from "react"
import { useRouteSearch } from "#core/navigation/routes/router.ts"
import { findNoteTitled } from "#data/objects/findObjects.ts"
import { pendingCreations } from "#data/saving/creations.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { joinTitlePath, titlePathKey, titlePathSteps } from "#model/titles/titlePaths.ts"
import { pause } from "#shared/lib/pause.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { TitlePathLinks, useTitlePathIndex } from "#shared/objectDisplay/TitlePaths.tsx"
import { openAndWrite } from "../page/openAndWrite.ts"
import { StartWriting } from "../page/StartWriting.tsx"
import { PathChildren } from "./PathTree.tsx"

const PathPlace = ({ p }: { readonly p: string }) => {
  useLanguage()
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  const node = useTitlePathIndex().nodes.get(titlePathKey(p))
  // Titles without a parent and without children aren't in the tree.
  const titledId = useOutlineStore(() => findNoteTitled(p)?.id)
  const objectId = isLoading ? undefined : (node?.objectId ?? titledId)

  useEffect(() => {
    if (!objectId) return
    let isHere = true
    const open = async () => {
      // By then a caret that waits for the note knows it, and goes along.
      await pause(0)
      if (isHere) void openAndWrite(objectId, null, { replace: true })
    }
    // The note may still fail to be written, as on a full disk. Then this page stays and keeps the
    // text.
    Promise.resolve(pendingCreations.get(objectId)).then(open, () => {})
    return () => {
      isHere = false
    }
  }, [objectId])

  // A note that is being made has its caret here until then.
  if (isLoading || (objectId && !pendingCreations.has(objectId))) return null
  const steps = titlePathSteps(p)
  const title = joinTitlePath(steps.map(({ label }) => label))

  return (
    <div data-path-page={title}>
      <h1 lang={textLanguageHint(title)} className="page-title">
        <TitlePathLinks title={title} />
        {steps.at(-1)?.label}
      </h1>
      <p className="mb-5.5 page-intro">{translate("titlePath.gapHint")}</p>
      <StartWriting place={title} failure={translate("titlePath.couldNotCreate")} />
      {node && node.children.length > 0 && (
        <section data-path-page-children="" className="mt-8.5">
          <h2 className="mb-1.5 font-medium text-muted-foreground">
            {translate("titlePath.childrenTab")}
          </h2>
          <PathChildren node={node} />
        </section>
      )}
    </div>
  )
}

/**
 * The page of a path that is no note's title. It shows the titles below the path, and a button to
 * begin a note.
 */
export const PathPage = () => {
  const { p } = useRouteSearch<{ readonly p: string }>()
  // The key prevents a note that is being created for one path from opening over another.
  return <PathPlace key={p} p={p} />
}
