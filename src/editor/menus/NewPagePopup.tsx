/*
 * Asks at the caret for a title and links the text to the page of that title, which is created if
 * there is none. Opening stores the caret's place in a pick shared by the whole module, and the
 * host shows the popup as long as that pick is set. Typing changes only the popup's own state and
 * the hint below the field. Enter resolves the page first and then clears the pick, so a title
 * that can't be resolved leaves the popup open with a message. Escape or a press outside clears
 * the pick without inserting anything.
 */
import { type KeyboardEvent, useRef, useState } from "react"
import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { resolveOrCreateId } from "#data/objects/byTitle.ts"
import { findNote } from "#data/objects/findObjects.ts"
import { AppError, type Issue } from "#model/errors/appError.ts"
import { issueText } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { TextInput } from "#shared/controls/Field.tsx"
import { useKeptText } from "#shared/controls/keptFields.ts"
import { useAnnouncement } from "#shared/lib/announce.ts"
import { isInRightPanel } from "#shared/lib/domAttributes.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { isPhoneWeb } from "#shared/lib/platform.ts"
import { activeEditor } from "../surface/sharedEditor.ts"
import { belowCaret, createCaretPick, EditorPopup, useOutsideClose } from "./EditorPopup.tsx"
import { insertObjectLink, withCreatedFlag } from "./linkInsertion.ts"
import type { CaretAnchor } from "./suggestState.ts"

const newPagePickState = createCaretPick()

export const openNewPagePick = newPagePickState.open
const closeNewPagePick = newPagePickState.close

/**
 * The page is resolved before `finish` closes the popup. If resolving throws, the pick is still
 * set and the user can correct the title.
 */
const insertNewPageLink = (title: string): void => {
  const page = withCreatedFlag(() => resolveOrCreateId(title, classIds.page))
  newPagePickState.finish((view, at) => insertObjectLink(view, at, page, { to: at }))
  // The user goes on writing here. So beside a note in the panel the page opens in a new tab, and on
  // phones, where the panel would cover the text, it doesn't open.
  const isBeside = isInRightPanel(activeEditor?.view.dom)
  if (isBeside || !isPhoneWeb()) openInPanel(page.id, null, "new", !isBeside)
}

// The popup

const hintFor = (title: string): string => {
  // Expects a trimmed title, as a title of mere spaces would otherwise pass for a real one.
  if (!title) return translate("newPage.hint")
  const found = findNote(title)
  return found
    ? translate("newPage.exists", { title: found.title })
    : translate("newPage.create", { title })
}

const NewPagePopup = ({ pick }: { readonly pick: CaretAnchor }) => {
  useLanguage()
  const popup = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLInputElement>(null)
  // `forgetText` is called only once `insertNewPageLink` has returned, so neither Escape nor a
  // failed title calls it.
  const forgetText = useKeptText(field, "page")
  const [text, setText] = useState("")
  const [problem, setProblem] = useState<Issue | null>(null)
  useOutsideClose(popup, closeNewPagePick)
  // The lookup, the hint and the insertion all use the trimmed title: " Plan " finds "Plan", and
  // with spaces alone Enter does nothing.
  const title = text.trim()
  const isTaken = title !== "" && findNote(title) !== undefined
  useAnnouncement(isTaken ? hintFor(title) : "")

  const press = (event: KeyboardEvent) => {
    // While an input method composes, Enter and Escape belong to it and must neither insert the
    // link nor close the popup.
    if (isComposingKey(event.nativeEvent)) return
    if (event.key === "Escape") closeNewPagePick()
    // The popup has nothing else to focus, and on the page letters are commands.
    if (event.key === "Tab") event.preventDefault()
    if (event.key !== "Enter" || !title) return
    event.preventDefault()
    try {
      insertNewPageLink(title)
      forgetText()
    } catch (error) {
      // The title is an alias of several notes.
      if (!(error instanceof AppError)) throw error
      // The message takes the place of the hint until the next change of the text.
      setProblem(error.issue)
    }
  }

  // The popup is 300 wide and asks for a height of 120. If a keyboard covers 300 of a window 700
  // high, 400 remain, so a top of 350 is raised to 400 - 120 = 280.
  return (
    <EditorPopup
      shielded
      ref={popup}
      role="dialog"
      aria-label={translate("slash.newPage")}
      focus="popup"
      onKeyDown={press}
      className="grid gap-1.5 p-2"
      style={belowCaret(pick, 300, 120)}
    >
      <TextInput
        ref={field}
        autoFocus
        value={text}
        placeholder={translate("newPage.placeholder")}
        aria-label={translate("newPage.placeholder")}
        onChange={event => {
          setText(event.target.value)
          // The message was about the former title, so any change of the text removes it.
          setProblem(null)
        }}
      />
      <p className="truncate px-1.5 text-xs text-muted-foreground">
        {problem ? issueText(problem) : hintFor(title)}
      </p>
    </EditorPopup>
  )
}

/** Each time the popup opens, its field is empty. */
export const NewPagePopupHost = () => {
  const pick = newPagePickState.usePick()
  // The key makes a pick at another position start a new popup with fresh state, even if the
  // former one wasn't closed in between.
  return pick && <NewPagePopup key={pick.from} pick={pick} />
}
