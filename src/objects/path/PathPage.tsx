import { useEffect, useState } from "react"
import { flushSync } from "react-dom"
import { getRouter, useRouteSearch } from "#core/navigation/routes/router.ts"
import { findOrCreateTitled } from "#data/objects/byTitle.ts"
import { ensureDailyNote } from "#data/objects/datedNotes.ts"
import { findNoteTitled, loadedObject } from "#data/objects/findObjects.ts"
import { pendingCreations } from "#data/saving/creations.ts"
import { expectCaret } from "#editor/nextWord/comingCaret.ts"
import { isDayString, parsePeriodKey } from "#model/dates/dayMath.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { joinTitlePath, titlePathKey, titlePathSteps } from "#model/titles/titlePaths.ts"
import { awaitLineAt } from "#outline/pane/steadyLine.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { TitlePathLinks, useTitlePathIndex } from "#shared/objectDisplay/TitlePaths.tsx"
import { openAndWrite } from "../page/openAndWrite.ts"
import { addToDraft, noteAt, StartWriting, writeDraft } from "../page/StartWriting.tsx"
import { PathChildren } from "./PathTree.tsx"

/**
 * The note for the path. Days and periods get a note of their own class, so that the journal finds
 * it.
 */
const findOrCreateAt = async (path: string): Promise<ObjectRecord> =>
  isDayString(path)
    ? loadedObject(await ensureDailyNote(path))!
    : findOrCreateTitled(path, parsePeriodKey(path) ? classIds.period : classIds.page)

const PathPlace = ({ p }: { readonly p: string }) => {
  useLanguage()
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  const node = useTitlePathIndex().nodes.get(titlePathKey(p))
  const [isCreating, setIsCreating] = useState(false)
  // Titles without a parent and without children aren't in the tree.
  const existing = node?.objectId ?? findNoteTitled(p)?.id
  const objectId = isLoading || isCreating ? undefined : existing

  useEffect(() => {
    if (!objectId) return
    let isHere = true
    const open = () => {
      if (isHere) void openAndWrite(objectId, null, { replace: true })
    }
    // The note may still fail to be written, as on a full disk. Then this page stays and keeps the
    // text.
    Promise.resolve(pendingCreations.get(objectId)).then(open, () => {})
    return () => {
      isHere = false
    }
  }, [objectId])

  if (isLoading || objectId) return null
  const steps = titlePathSteps(p)
  const title = joinTitlePath(steps.map(({ label }) => label))

  const start = async (button: Element) => {
    setIsCreating(true)
    awaitLineAt(button)
    const creation = findOrCreateAt(title)
    const id = creation.then(object => object.id)
    const caret = expectCaret(
      noteAt(title, () => id),
      {
        to: { pane: "main", line: "empty" },
        // Until the note is made, its caret belongs to this page. Whoever leaves that writes elsewhere.
        page: getRouter().state.location.pathname,
      },
    )
    const stay = () => {
      // Draws the draft at once, so that it takes over the focus before the next key.
      flushSync(() => setIsCreating(false))
      caret.leave()
    }
    try {
      await id
      const object = await creation
      const isTitled = titlePathKey(object.title) === titlePathKey(title)
      if (isTitled && button.isConnected) {
        void openAndWrite(object.id, caret, { replace: true })
      }
      // The path is only an alias of the note, so the note's page has another address, and this
      // page stays.
      else stay()
      await writeDraft(title, object.id)
    } catch (error) {
      console.error(error)
      addToDraft(title)
      stay()
    }
  }

  return (
    <div data-path-page={title}>
      <h1 lang={textLanguageHint(title)} className="page-title">
        <TitlePathLinks title={title} />
        {steps.at(-1)?.label}
      </h1>
      <p className="mb-5.5 page-intro">{translate("titlePath.gapHint")}</p>
      <StartWriting
        place={title}
        isCreating={isCreating}
        failure={translate("titlePath.couldNotCreate")}
        start={button => void start(button)}
      />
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
