import type { EditorView } from "prosemirror-view"
import { type KeyboardEvent, useEffect, useRef, useState } from "react"
import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { resolveOrCreateId } from "#data/objects/byTitle.ts"
import { findNote } from "#data/objects/findObjects.ts"
import { AppError, type Issue } from "#model/errors/appError.ts"
import { issueText } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { TextInput } from "#shared/controls/Field.tsx"
import { isInRightPanel } from "#shared/lib/domAttributes.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { onOutsidePress } from "#shared/lib/overlays.ts"
import { isPhoneWeb } from "#shared/lib/platform.ts"
import { textEnd } from "../surface/editorText.ts"
import { activeEditor, locateBlock } from "../surface/sharedEditor.ts"
import { belowCaret, EditorPopup } from "./EditorPopup.tsx"
import {
  caretAnchorAt,
  insertObjectLink,
  type LinkedObject,
  withCreatedFlag,
} from "./linkInsertion.ts"
import type { CaretAnchor } from "./suggestState.ts"

/** Where the link to the new page will stand. */
const newPagePickState = createStateStore<{ readonly pick: CaretAnchor | null }>({
  pick: null,
})

const takePick = (): CaretAnchor | null => {
  const { pick } = newPagePickState.getState()
  newPagePickState.setState({ pick: null })
  return pick
}

export const openNewPagePick = (view: EditorView, from: number): void =>
  newPagePickState.setState({ pick: caretAnchorAt(view, from) })

const closeNewPagePick = (view: EditorView): void => {
  if (takePick()) view.focus()
}

const insertNewPageLink = (view: EditorView, page: LinkedObject): void => {
  const pick = takePick()
  // The text may have been changed on another device meanwhile, or be gone.
  if (!pick || !activeEditor || !locateBlock(activeEditor.id)) return
  const at = Math.min(pick.from, textEnd(view.state.doc))
  insertObjectLink(view, at, page, { to: at })
}

const linkPage = (view: EditorView, title: string): void => {
  const page = withCreatedFlag(() => resolveOrCreateId(title, classIds.page))
  insertNewPageLink(view, page)
  // One goes on writing: in the panel with the page in a tab beside, and a panel that would cover the
  // text stays closed.
  const isBeside = isInRightPanel(view.dom)
  if (isBeside || !isPhoneWeb()) openInPanel(page.id, null, "new", !isBeside)
}

// The popup

const hintFor = (title: string): string => {
  if (!title) return translate("newPage.hint")
  const found = findNote(title)
  return found
    ? translate("newPage.exists", { title: found.title })
    : translate("newPage.create", { title })
}

interface NewPagePopupProps {
  readonly pick: CaretAnchor
  readonly view: EditorView
}

const NewPagePopup = ({ pick, view }: NewPagePopupProps) => {
  useLanguage()
  const popup = useRef<HTMLDivElement>(null)
  const [text, setText] = useState("")
  const [problem, setProblem] = useState<Issue | null>(null)
  useEffect(() => onOutsidePress(() => closeNewPagePick(view), { ref: popup }), [view])
  const title = text.trim()

  const press = (event: KeyboardEvent) => {
    if (isComposingKey(event.nativeEvent)) return
    if (event.key === "Escape") closeNewPagePick(view)
    // There is nothing else here to go to, and on the page letters are commands.
    if (event.key === "Tab") event.preventDefault()
    if (event.key !== "Enter" || !title) return
    event.preventDefault()
    try {
      linkPage(view, title)
    } catch (error) {
      // The text is another name of several notes.
      if (!(error instanceof AppError)) throw error
      setProblem(error.issue)
    }
  }

  return (
    <EditorPopup
      ref={popup}
      role="dialog"
      aria-label={translate("slash.newPage")}
      focus="popup"
      onKeyDown={press}
      className="grid gap-1.5 p-2"
      style={belowCaret(pick, 300, 120)}
    >
      <TextInput
        autoFocus
        value={text}
        placeholder={translate("newPage.placeholder")}
        aria-label={translate("newPage.placeholder")}
        onChange={event => {
          setText(event.target.value)
          setProblem(null)
        }}
      />
      <p className="truncate px-1.5 text-xs text-muted-foreground">
        {problem ? issueText(problem) : hintFor(title)}
      </p>
    </EditorPopup>
  )
}

/** A new pick begins with an empty field. */
export const NewPagePopupHost = () => {
  const pick = useStateStore(newPagePickState, state => state.pick)
  return (
    pick && activeEditor && <NewPagePopup key={pick.from} pick={pick} view={activeEditor.view} />
  )
}
