/**
 * A field for a title. It creates a note of the chosen type, or opens the existing note, day or
 * period with that title.
 */
import { ChevronDown, CornerDownLeft } from "lucide-react"
import { type KeyboardEvent, type ReactNode, useRef, useState } from "react"
import { flushSync } from "react-dom"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { navigateToObject } from "#core/navigation/routes/router.ts"
import { findNote } from "#data/objects/findObjects.ts"
import { classifyNewTitle, createMenuClasses } from "#editor/menus/newTitleClasses.ts"
import { labelled } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { classLabel, periodAwareClassLabel } from "#model/objects/classLabels.ts"
import { customClassIds } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { TextInput } from "#shared/controls/Field.tsx"
import { KeyCap } from "#shared/controls/KeyHints.tsx"
import { useKeptText } from "#shared/controls/keptFields.ts"
import { Menu, MenuContent, MenuItem, MenuTrigger } from "#shared/controls/Menu.tsx"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { announce, useAnnouncement } from "#shared/lib/announce.ts"
import { isComposingKey, wrapIndex } from "#shared/lib/keyLayers.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { openOrCreateTitled } from "../page/openAndWrite.ts"
import { expectWords, openToday } from "../page/pageCaret.ts"
import { setNewNoteOpen } from "./newNoteState.ts"

/**
 * A row for an action that needs no title.
 */
interface NewNoteQuickRowProps {
  readonly icon: ReactNode
  readonly label: string
  /**
   * Without a shortcut the row has no key cap.
   */
  readonly keys?: string
  readonly onClick: () => void
}

const NewNoteQuickRow = ({ icon, label, keys, onClick }: NewNoteQuickRowProps) => (
  <button type="button" onClick={onClick} className="menu-row w-full hover:bg-accent">
    {icon}
    <span className="min-w-0 flex-1 truncate">{label}</span>
    {keys && <KeyCap className="text-muted-foreground">{keys}</KeyCap>}
  </button>
)

const ColoredIcon = ({ classId }: { readonly classId: string }) => (
  <ClassIcon classId={classId} className={`size-4 flex-none ${classIconColor(classId)}`} />
)

/**
 * Acts on click only. Enter in the title field reaches the same submit function through the
 * field's own key handler.
 */
const SubmitButton = ({ onClick, children }: { onClick: () => void; children: ReactNode }) => (
  <Button data-new-note-submit="" look="primary" onClick={onClick} className="w-full">
    <span className="truncate">{children}</span>
    <CornerDownLeft aria-hidden className="size-3.5 flex-none opacity-70" />
  </Button>
)

/** The types that a new note with this title can have, and the selected one. */
const choicesFor = (text: string, picked: string | null) => {
  // At least one direct type is needed for each text, because the first of them is the selection
  // when nothing else is.
  const { title, direct, more } = classifyNewTitle(text)
  // The types for the menu are worked out only if the title allows more than the direct ones.
  const others = more ? createMenuClasses(title, customClassIds()) : []
  const choices = [...direct, ...others]
  // The picked type counts only while the present title allows it. If "c" was picked and the text
  // changes so that the choices are "a" and "b", "a" is selected. The pick itself stays in the
  // state, so "c" is selected again once the text allows it.
  const current = picked !== null && choices.includes(picked) ? picked : direct[0]!
  return { title, direct, others, choices, current }
}

/**
 * Derived from the result of choicesFor, so that the form can spread that result into the
 * component and both stay in step.
 */
interface TypeChoiceProps extends Omit<ReturnType<typeof choicesFor>, "title"> {
  readonly labelOf: (classId: string) => string
  readonly pick: (classId: string) => void
}

/**
 * Shows the direct types as segments and the others in a menu. A type picked from the menu joins
 * the segments, since the control needs an option for its value: direct types "a" and "b" with "c"
 * selected give three segments. With "a" selected the set drops the duplicate, and two remain.
 */
const TypeChoice = ({ direct, others, choices, current, labelOf, pick }: TypeChoiceProps) => (
  <div className="flex flex-wrap items-center gap-1.5">
    <p className="w-full text-xs text-muted-foreground">{translate("appSidebar.newNoteAs")}</p>
    <SegmentedControl
      size="md"
      label={translate("appSidebar.newNoteAs")}
      value={current}
      options={[...new Set([...direct, current])].map(classId => ({
        value: classId,
        label: (
          <>
            <ColoredIcon classId={classId} />
            <span className="max-w-28 truncate">{labelOf(classId)}</span>
          </>
        ),
      }))}
      onChange={pick}
      className="max-w-full"
      segmentClassName="flex-auto not-last:shrink-0"
    />
    {others.length > 0 && (
      <Menu>
        <MenuTrigger className="inline-flex h-7 items-center gap-1 rounded-sm border border-dashed border-control/70 px-2.5 text-compact text-muted-foreground hover:bg-accent aria-expanded:bg-accent touch:h-11">
          {translate("appSidebar.newNoteAllTypes")}
          <ChevronDown aria-hidden className="size-3.5" />
        </MenuTrigger>
        <MenuContent className="max-h-72 max-w-72">
          {others.map(classId => (
            <MenuItem key={classId} onSelect={() => pick(classId)}>
              <ColoredIcon classId={classId} />
              <span className="truncate">{labelOf(classId)}</span>
            </MenuItem>
          ))}
        </MenuContent>
      </Menu>
    )}
    {choices.length > 1 && (
      <p className="w-full text-xs text-muted-foreground touch:hidden">
        {translate("appSidebar.newNoteKeys")}
      </p>
    )}
  </div>
)

/**
 * Stands in the place of the type choice when the title is taken, since an existing note already
 * has its type.
 */
const Found = ({ note }: { readonly note: ObjectRecord }) => (
  <div className="flex items-center gap-2.5 px-1">
    <ObjectIcon
      object={note}
      className={`size-4 flex-none ${classIconColor(note.objectClassId)}`}
    />
    <div className="min-w-0">
      <p className="truncate font-medium">{note.title}</p>
      <p className="text-xs text-muted-foreground">{translate("appSidebar.newNoteExists")}</p>
    </div>
  </div>
)

interface NewNoteFormProps {
  /** Called when the form is finished and can close. */
  readonly onLeave: () => void
  /**
   * Runs after the form has been closed and left, as the last step of finish.
   */
  readonly openQuickAdd: () => void
}

/**
 * The text and the picked type are the only state of the form. The title, the choices and the
 * existing note are derived from them on each render, so they can't disagree with what is typed.
 * Each way out goes through finish.
 */
export const NewNoteForm = ({ onLeave, openQuickAdd }: NewNoteFormProps) => {
  // The result isn't used: the call is there to draw the form again when the language changes, as
  // translate is a plain function.
  useLanguage()
  // Draws the form again when notes change. The lookup by title below is a plain call, so without
  // this a note that was added or renamed meanwhile would go unnoticed until the next key.
  useOutlineStore(({ objects }) => objects)
  const [text, setText] = useState("")
  const [picked, setPicked] = useState<string | null>(null)
  const field = useRef<HTMLInputElement>(null)
  const forgetText = useKeptText(field, "note")
  const form = choicesFor(text, picked)
  const { title, direct, choices, current } = form
  const existing = title ? findNote(title) : undefined
  // The text is empty while no note matches. Someone who can't see the form thus hears that Enter
  // will open a note and not create one.
  useAnnouncement(existing ? labelled(translate("appSidebar.newNoteExists"), existing.title) : "")
  // A direct type has its plain label, while the others get the label that takes periods into
  // account.
  const labelOf = (classId: string) =>
    direct.includes(classId) ? classLabel(classId) : periodAwareClassLabel(classId)

  // The order matters: the kept text is dropped and the popover is set to closed before the action
  // runs, because the action may move the focus or open another page. The action still runs within
  // the same event, which openOrCreateTitled relies on to catch what is typed next.
  const finish = (action: () => void) => {
    forgetText()
    setNewNoteOpen(false)
    onLeave()
    action()
  }
  const submit = () => {
    // Enter in a field without a title does nothing and leaves the form open.
    if (!title) return
    finish(() => {
      if (existing) {
        // Draws the popup as closed, since it keeps the focus until then.
        flushSync(() => {})
        // Comes after the flush above, so that the popup no longer holds the focus when the page
        // changes.
        navigateToObject(existing.id)
        expectWords({ objectId: existing.id })
      } else void openOrCreateTitled(title, current)
    })
  }
  const press = (event: KeyboardEvent) => {
    // While an input method composes text, Enter and Tab belong to it. Without this check,
    // confirming a Japanese word with Enter would submit a half-typed title.
    if (isComposingKey(event.nativeEvent)) return
    if (event.key === "Enter") {
      event.preventDefault()
      submit()
    }
    // Tab changes the type only when there is a choice to make. With an empty field, an existing
    // note or a single type it moves the focus as usual, so the keyboard can still reach the
    // buttons.
    if (event.key === "Tab" && title && !existing && choices.length > 1) {
      event.preventDefault()
      // Otherwise the popover would move the focus from its first control to its last one.
      event.stopPropagation()
      const direction = event.shiftKey ? -1 : 1
      // Goes through the direct types and then those of the menu, so the keys reach types that
      // have no segment yet. Steps past either end wrap: with three choices, forward from index 2
      // leads to 0, and back from 0 leads to 2.
      const next = choices[wrapIndex(choices.indexOf(current), direction, choices.length)]!
      setPicked(next)
      // The focus stays in the text field, so a screen reader wouldn't notice the new selection by
      // itself.
      announce(labelOf(next))
    }
  }

  // Below the field exactly one of three parts is shown: quick actions without a title, the found
  // note, or the type choice for a new one.
  return (
    <div className="grid grid-cols-[minmax(0,1fr)] gap-2.5">
      <TextInput
        ref={field}
        autoFocus
        data-keeps-focus=""
        aria-label={translate("appSidebar.newNoteName")}
        placeholder={translate("appSidebar.newNotePlaceholder")}
        enterKeyHint="go"
        value={text}
        onChange={event => setText(event.target.value)}
        onKeyDown={press}
      />
      {!title && (
        <>
          <p className="text-compact text-muted-foreground">
            {translate("appSidebar.newNoteHint")}
          </p>
          <div className="-mx-2.25 -mb-2.25">
            <h3 className="menu-caption">{translate("appSidebar.newNoteDirect")}</h3>
            <NewNoteQuickRow
              icon={<ColoredIcon classId={classIds.task} />}
              label={translate("appSidebar.newNoteTask")}
              keys={shortcutHint("pageTask")}
              onClick={() => finish(openQuickAdd)}
            />
            <NewNoteQuickRow
              icon={<ColoredIcon classId={classIds.dailyNote} />}
              label={translate("appSidebar.todayJournal")}
              onClick={() => finish(openToday)}
            />
          </div>
        </>
      )}
      {existing && (
        <>
          <Found note={existing} />
          <SubmitButton onClick={submit}>{translate("appSidebar.newNoteOpen")}</SubmitButton>
        </>
      )}
      {title && !existing && (
        <>
          <TypeChoice {...form} labelOf={labelOf} pick={setPicked} />
          <SubmitButton onClick={submit}>
            {translate("appSidebar.newNoteCreate", { type: labelOf(current), title })}
          </SubmitButton>
        </>
      )}
    </div>
  )
}
