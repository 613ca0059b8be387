/*
 * Draws the field and the list in which a note is picked for selected text or a typed "@". The
 * snapshot taken when the list opened gives the first query and the notice, and before anything is
 * written currentSuperLink checks that the line is still the same. The rows follow from the query,
 * or from the title in `moreFor` while a type is being chosen. Keys go through `press` to
 * `actionOf`, which returns an action or leaves the key to the field. A chosen row ends in
 * `insertLink`; leaving an "@" keeps the typed text in the line.
 */
import type { EditorView } from "prosemirror-view"
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from "react"
import { flushSync } from "react-dom"
import { combinationLabel } from "#core/navigation/keys/shortcutKeys.ts"
import { resolveOrCreateId } from "#data/objects/byTitle.ts"
import { AppError } from "#model/errors/appError.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { currentLanguage, translate, translateAny } from "#model/i18n/translate.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { useClosingByBack } from "#shared/controls/closeByBack.ts"
import { TextInput } from "#shared/controls/Field.tsx"
import { useFieldEnd } from "#shared/controls/keptFields.ts"
import { arrowDirection, isComposingKey, wrapIndex } from "#shared/lib/keyLayers.ts"
import { isInside, onOutsidePress } from "#shared/lib/overlays.ts"
import { rememberNameEnter } from "../keys/nextLineKeys.ts"
import { highlightedRow } from "../menus/highlightedRow.ts"
import { insertObjectLink, type LinkedObject, withCreatedFlag } from "../menus/linkInsertion.ts"
import { classRows } from "../menus/objectSuggestions.ts"
import { BackRow, SuggestRow } from "../menus/SuggestRow.tsx"
import type { SuggestItem } from "../menus/suggestState.ts"
import { dismissTriggers } from "../menus/triggers.ts"
import { pressKey } from "../nextWord/typedKeys.ts"
import { contentBetween, contentFragment } from "../surface/editorText.ts"
import { closeFormatToolbar, type SuperLinkSnapshot } from "./formatToolbarStore.ts"
import {
  currentSuperLink,
  keepTyped,
  keepTypedInNote,
  removeAtSign,
  replacesAtSign,
  type SelectionLink,
  superLinkItems,
  wikiLinkFromSelection,
} from "./superLink.ts"

/**
 * Serves for the checks, the label and the marks. The id of the note comes later, from objectOf.
 */
const selectionLink = ({ state, from, to }: SuperLinkSnapshot): SelectionLink =>
  wikiLinkFromSelection(contentBetween(state, from, to), "")

/**
 * A row for a new note creates it here, so this may run only once the link is known to be
 * possible. The result is null for a deleted note and for a row that is no note.
 */
const objectOf = (item: SuggestItem): LinkedObject | null => {
  if (item.kind === "newObject") {
    return withCreatedFlag(() => resolveOrCreateId(item.title, item.objectClassId))
  }
  // The store is read at the moment of the choice, as the note may have been deleted since the row
  // was drawn.
  const object = item.kind === "object" && outlineStore.getState().objects.get(item.objectId)
  return object && isLive(object) ? { id: object.id, created: false } : null
}

const insertLink = (view: EditorView, item: SuggestItem, typed: string): void => {
  const snapshot = currentSuperLink(view)
  const link = snapshot && !snapshot.insert ? selectionLink(snapshot) : null
  // Must stand before objectOf: otherwise a blocked selection would still create a new note. The
  // list stays open.
  if (link && !link.ok) return
  const target = snapshot && objectOf(item)
  if (!snapshot || !target) {
    // The line was changed, or the note was deleted.
    keepTyped(view, typed)
    return
  }
  const { from } = snapshot
  // With "@" from 5 to 6 and "ada" in the field, the text is first written at 6, and the link then
  // replaces 5 to 9. For a selection the end stays as it was.
  const typedEnd = replacesAtSign(snapshot) ? snapshot.to + typed.length : snapshot.to
  // An undo gives back the text as it was typed.
  if (typedEnd > snapshot.to) {
    view.dispatch(dismissTriggers(view.state.tr.insertText(typed, snapshot.to)))
  }
  // The editor needs marks of its own schema, so the link is converted as a fragment of one node
  // and its marks are read from there. Behind an "@" there is no link yet, and neither marks nor
  // label are passed on.
  const marks = link && contentFragment(view.state, [link.node]).firstChild!.marks
  const label = link?.node.attrs.label
  insertObjectLink(view, from, target, { to: typedEnd, label, ...(marks && { marks }) })
  closeFormatToolbar()
}

/**
 * Formats that have a name of their own in the messages. The rest share the name "other".
 */
const markNames = new Set(["bold", "italic", "underline", "strike", "highlight"])

/** A message if the text can't become a link, or would lose formats by it. */
const noticeOf = (snapshot: SuperLinkSnapshot | null) => {
  if (snapshot?.insert) return null
  // Without a snapshot the notice is that of an empty text, which also blocks the rows.
  const link = snapshot ? selectionLink(snapshot) : ({ ok: false, reason: "empty" } as const)
  if (!link.ok) {
    return { kind: "blocked", text: translate(`formatToolbar.linkBlocked.${link.reason}`) } as const
  }
  if (!link.dropped.length) return null
  const names = link.dropped.map(type => (markNames.has(type) ? type : "other"))
  // The set keeps "other" from being listed twice: bold and two unnamed formats give "bold" and
  // "other".
  const marks = new Intl.ListFormat(currentLanguage(), { type: "conjunction" }).format(
    [...new Set(names)].map(name => translateAny(`formatToolbar.markName.${name}`)),
  )
  const undo = combinationLabel("Mod+KeyZ")
  return { kind: "drops", text: translate("formatToolbar.linkDrops", { undo, marks }) } as const
}

interface SuperLinkPickerProps {
  readonly view: EditorView
  readonly snapshot: SuperLinkSnapshot | null
}

export const SuperLinkPicker = ({ view, snapshot }: SuperLinkPickerProps) => {
  const objects = useOutlineStore(state => state.objects)
  const [query, setQuery] = useState(() => snapshot?.text.trim() ?? "")
  /** The title of a new object while its type is being chosen. */
  const [moreFor, setMoreFor] = useState<string | null>(null)
  /** The row that was chosen by the arrow keys. */
  const [chosen, setChosen] = useState<number | null>(null)
  const list = useRef<HTMLDivElement>(null)
  const isSelected = !snapshot?.insert
  const items = moreFor === null ? superLinkItems(objects, query, isSelected) : classRows(moreFor)
  // A text behind an "@" is mostly no new note.
  const notes = items.filter(({ kind }) => kind === "object")
  // An arrow key's choice wins, even row 0. Otherwise selected text starts at the first row, and
  // an "@" at a matching note or, if negative, at no row. Positions among the notes are valid in
  // `items` because superLinkItems puts the notes first.
  const index = chosen ?? (isSelected ? 0 : highlightedRow(notes, query))
  useLayoutEffect(() => {
    list.current?.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest" })
  }, [index, moreFor])

  // The handlers below may outlive the render that made them. Through the ref they read the latest
  // text, not that of their own render.
  const typed = useRef(query)
  typed.current = query
  useEffect(() => {
    // If somebody presses elsewhere, the text behind the "@" is kept.
    const leave = () => snapshot?.insert && keepTyped(view, typed.current)
    return onOutsidePress(leave, { inside: target => isInside(target, ["formatToolbar"]) })
  }, [view, snapshot])
  // For selected text, Back just closes the list; keepTyped would also focus the editor and
  // restore the selection.
  useClosingByBack(() => (snapshot?.insert ? keepTyped(view, query) : closeFormatToolbar()))
  useFieldEnd({ leave: () => snapshot && keepTypedInNote(snapshot, typed.current) })

  const notice = noticeOf(snapshot)
  const isBlocked = notice?.kind === "blocked"
  /** Whether Enter leaves the "@" and the text behind it as they are. */
  const isText = index < 0

  const openClasses = (title: string) => {
    setMoreFor(title)
    setChosen(0)
  }
  const leaveClasses = () => {
    setMoreFor(null)
    // Computed anew, because `items` still holds the types in this render.
    const rows = superLinkItems(objects, query, isSelected)
    // Goes back to the row that opened the types. If that row is gone, findIndex gives -1 and the
    // first row is taken.
    setChosen(
      Math.max(
        0,
        rows.findIndex(({ kind }) => kind === "moreTypes"),
      ),
    )
  }
  const choose = (item: SuggestItem) => {
    if (item.kind === "moreTypes") return openClasses(item.title)
    try {
      // If the title can't be resolved, this throws before the line is changed and before the
      // toolbar closes, so another row can be chosen.
      insertLink(view, item, query)
    } catch (error) {
      // The title is an alias of several notes.
      if (!(error instanceof AppError)) throw error
      toastFailure(error)
    }
  }

  const type = (text: string, isComposing = false) => {
    // A blank right behind the "@" continues the sentence.
    const isLone = snapshot?.insert && !query && /^\s+$/.test(text)
    // A blank typed first turns "@" into "@ " and closes the list. While an input method is
    // composing, it only goes into the field.
    if (isLone && !isComposing) return keepTyped(view, text)
    setQuery(text)
    setMoreFor(null)
    // A new query brings new rows, so an old position would point to a different one.
    setChosen(null)
  }

  /** Behind an "@", Tab chooses as in other lists. Without a row, and in a table, it also does what it always does. */
  const pressTab = (shiftKey: boolean) => {
    const item = isText ? undefined : items[index]
    // The list has nothing else to focus, and on the page letters are commands.
    if (!snapshot || !replacesAtSign(snapshot)) return
    if (item) choose(item)
    else keepTyped(view, query)
    // Comes last, so that the key meets the line with the link or text already in it. A row that
    // only opens the types holds Tab back, even in a cell.
    if (!item || (snapshot.editing.cell && item.kind !== "moreTypes"))
      pressKey(view, "Tab", shiftKey)
  }

  /** Null if the key only acts on the text in the field. */
  const actionOf = ({ key, shiftKey }: KeyboardEvent): (() => void) | null => {
    // Undefined if no row is highlighted, since the index is negative then.
    const item = items[index]
    const direction = arrowDirection(key)
    if (direction && items.length) {
      return () => setChosen(wrapIndex(index, direction, items.length))
    }
    if (key === "Enter" && isText) {
      return () => {
        // The text must be back in the line before Enter acts on it.
        keepTyped(view, query)
        pressKey(view, "Enter")
      }
    }
    if (key === "Enter") {
      return () => {
        // Enter is still used up here, so a blocked link doesn't pass the key on.
        if (!item || isBlocked) return
        choose(item)
        if (item.kind === "object" && replacesAtSign(snapshot)) {
          rememberNameEnter(view, item.title, query)
        }
      }
    }
    if (key === "ArrowRight" && item?.kind === "moreTypes" && !isBlocked) {
      return () => openClasses(item.title)
    }
    // Must come before the general case of Escape: among the types it goes back one step instead
    // of closing the list.
    if (moreFor !== null && (key === "ArrowLeft" || key === "Escape")) return leaveClasses
    // For selected text this inserts nothing and only restores the selection.
    if (key === "Escape") return () => keepTyped(view, query)
    // Only in an empty field; otherwise Backspace deletes a character there.
    if (key === "Backspace" && !query && replacesAtSign(snapshot)) return () => removeAtSign(view)
    return key === "Tab" ? () => pressTab(shiftKey) : null
  }

  const press = (event: KeyboardEvent) => {
    // These keys belong to the input method, for instance Enter to accept a word.
    if (isComposingKey(event.nativeEvent)) return
    const action = actionOf(event)
    if (!action) return
    event.preventDefault()
    event.stopPropagation()
    // Renders at once, so the next key already meets the new rows and index.
    flushSync(action)
  }

  const name = translate("formatToolbar.superLinking")
  return (
    <div className="flex min-h-0 w-80 max-w-full flex-col">
      <p className="menu-caption px-3.5 pt-2.5">{name}</p>
      <div className="px-1.5 pb-1.5">
        <TextInput
          autoFocus
          value={query}
          role="combobox"
          aria-expanded
          aria-controls="super-link-list"
          aria-activedescendant={items[index] && `super-link-${index}`}
          aria-label={name}
          placeholder={translate("mediaDialogs.enterATitleOrAlias")}
          onChange={({ target, nativeEvent }) =>
            type(target.value, (nativeEvent as InputEvent).isComposing)
          }
          onCompositionEnd={event => type(event.currentTarget.value)}
          onKeyDown={press}
        />
      </div>
      {notice && (
        <p
          role="status"
          data-mention-notice={notice.kind}
          className="px-3.5 pb-2 text-xs text-muted-foreground"
        >
          {notice.text}
        </p>
      )}
      <div className="min-h-0 overflow-y-auto overscroll-contain px-1.25 pb-1.25">
        {moreFor !== null && <BackRow data-mention-back="" title={moreFor} onBack={leaveClasses} />}
        <div
          ref={list}
          id="super-link-list"
          role="listbox"
          aria-label={translate("suggestPopup.chooseObject")}
        >
          {items.map((item, at) => (
            <SuggestRow
              key={at}
              id={`super-link-${at}`}
              item={item}
              isHighlighted={at === index && !isText}
              isDisabled={isBlocked}
              onChoose={() => choose(item)}
            />
          ))}
        </div>
      </div>
    </div>
  )
}
