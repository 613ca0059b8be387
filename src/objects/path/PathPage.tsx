import { useEffect, useState } from "react"
import { flushSync } from "react-dom"
import { useRouteSearch } from "#core/navigation/routes/router.ts"
import { findOrCreateTitled } from "#data/objects/byTitle.ts"
import { ensureDailyNote } from "#data/objects/datedNotes.ts"
import { findNoteTitled, loadedObject } from "#data/objects/findObjects.ts"
import { pendingCreations } from "#data/saving/creations.ts"
import { expectCaret } from "#editor/surface/comingCaret.ts"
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

/** Days and periods have notes of their own kind, by which the journal knows them. */
const findOrCreateAt = async (path: string): Promise<ObjectRecord> =>
  isDayString(path)
    ? loadedObject(await ensureDailyNote(path))!
    : findOrCreateTitled(path, parsePeriodKey(path) ? classIds.period : classIds.page)

const PathPlace = ({ p }: { readonly p: string }) => {
  useLanguage()
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  const node = useTitlePathIndex().nodes.get(titlePathKey(p))
  const [isCreating, setIsCreating] = useState(false)
  // Titles without a parent and without children are in no tree.
  const existing = node?.objectId ?? findNoteTitled(p)?.id
  const objectId = isLoading || isCreating ? undefined : existing

  useEffect(() => {
    if (!objectId) return
    let isHere = true
    const open = () => {
      if (isHere) void openAndWrite(objectId, null, { replace: true })
    }
    // A full disk may not take it, and then this is the page that has what was typed.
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
    const note = noteAt(title, async () => (await creation).id)
    const caret = expectCaret(button, note, { to: { pane: "main", line: "first" } })
    const stay = () => {
      // A draft takes over the focus, and no key goes between.
      flushSync(() => setIsCreating(false))
      caret.leave()
    }
    try {
      const object = await creation
      const isTitled = titlePathKey(object.title) === titlePathKey(title)
      if (isTitled && button.isConnected) {
        void openAndWrite(object.id, caret, { replace: true })
      }
      // A note that has the path as an alias stays where it is, and so does this page.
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
      <h1 lang={textLanguageHint(title)} className="page-title mb-1.5">
        <TitlePathLinks title={title} />
        {steps.at(-1)?.label}
      </h1>
      <p className="mb-5.5 text-compact text-muted-foreground">{translate("titlePath.gapHint")}</p>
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

/** The place of a path that no note has as its title: what lies below it, and a way to write it. */
export const PathPage = () => {
  const { p } = useRouteSearch<{ readonly p: string }>()
  // A note that is being made for one path must not open over another.
  return <PathPlace key={p} p={p} />
}
