/** The panels that replace the toolbar's buttons: the address of a link, the colours and the styles. */
import { TextSelection } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { type KeyboardEvent, useId, useState } from "react"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import { TextInput } from "#shared/controls/Field.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { highlightPalette, textColorNames } from "../content/colors.ts"
import { blockStyleHint, blockStyleLabel, blockStyles } from "../menus/blockStyles.ts"
import { RowHint, SlashIcon } from "../menus/SlashIcon.tsx"
import { formatActions } from "./formatActions.ts"
import { type ActiveFormats, setToolbarMode } from "./formatToolbarStore.ts"

/**
 * The state is read from the view at the time of the call. After a link was set, this must
 * therefore run last, so that the cursor is placed in the changed document.
 */
const collapseToEnd = ({ state, dispatch }: EditorView): void => {
  const end = TextSelection.create(state.doc, state.selection.to)
  dispatch(state.tr.setSelection(end))
}

interface LinkUrlFormProps {
  readonly href: string
  readonly view: EditorView
}

/**
 * The address is just the starting value: a later change of href doesn't replace what is being
 * typed. Enter applies the text and leaves, Escape leaves without applying it, and Tab does
 * neither.
 */
export const LinkUrlForm = ({ href, view }: LinkUrlFormProps) => {
  const [text, setText] = useState(href)
  const [error, setError] = useState<MessageKey | null>(null)
  // Connects the field with the paragraph below it, which holds either the hint or the error, so
  // that screen readers read out whichever is shown.
  const hintId = useId()
  const press = (event: KeyboardEvent) => {
    // While an input method composes a word, Enter and Escape belong to it and must not set the
    // link or close the panel.
    if (isComposingKey(event.nativeEvent)) return
    const { key } = event
    if (!["Enter", "Escape", "Tab"].includes(key)) return
    // Keeps Tab from moving the focus out of the field. Keys other than these three have returned
    // above and so still type as usual.
    event.preventDefault()
    // setLink gives the key of a message if it refuses the text, otherwise null. With a message
    // the panel stays open and the text can be corrected; with null the toolbar returns to its
    // buttons and the editor gets the focus.
    const problem = key === "Enter" ? formatActions.setLink(text) : null
    setError(problem)
    if (problem || key === "Tab") return
    setToolbarMode("main")
    view.focus()
    // The text behind the link comes next. With the link selected, typing would replace it.
    if (key === "Enter") collapseToEnd(view)
  }
  return (
    <form className="grid w-80 max-w-full gap-1.5 p-2" onSubmit={event => event.preventDefault()}>
      <TextInput
        autoFocus
        value={text}
        inputMode="url"
        spellCheck={false}
        aria-label={translate("formatToolbar.linkUrl")}
        aria-describedby={hintId}
        aria-invalid={error !== null || undefined}
        placeholder={translate("formatToolbar.pasteAWebOrAppLinkThen")}
        onChange={event => {
          // An error belongs to the text that caused it, so the next change brings back the hint.
          setText(event.target.value)
          setError(null)
        }}
        onKeyDown={press}
      />
      <p
        id={hintId}
        role={error ? "alert" : undefined}
        className={classNames(
          "px-1.5 text-xs",
          error ? "text-destructive" : "text-muted-foreground",
        )}
      >
        {translate(error ?? "formatToolbar.clearTheUrlToRemoveTheLink")}
      </p>
    </form>
  )
}

/**
 * Makes a click handler, so nothing runs while the panel is drawn. The action gets no arguments,
 * not even the click event, which lets clearColors be passed as it is. If it throws, the panel
 * stays open.
 */
const runThenLeave = (run: () => void) => () => {
  run()
  setToolbarMode("main")
}

export const ColorPanel = ({ active }: { readonly active: ActiveFormats }) => (
  <div role="group" aria-label={translate("formatToolbar.color")} className="p-1.5">
    <p className="menu-caption">{translate("formatToolbar.textColor")}</p>
    <div className="flex flex-wrap gap-0.5 px-1">
      {textColorNames.map(color => {
        // Each swatch shows the same letter, so the translated name is what tells the colours
        // apart for screen readers and in the tooltip.
        const name = translate(`formatToolbar.colors.${color}`)
        return (
          <button
            key={color}
            type="button"
            title={name}
            aria-label={name}
            aria-pressed={active.textColor === color}
            className="color-swatch"
            onClick={runThenLeave(() => formatActions.setTextColor(color))}
          >
            <span data-text-color={color}>A</span>
          </button>
        )
      })}
    </div>
    <p className="menu-caption">{translate("formatToolbar.highlightLabel")}</p>
    <div className="flex flex-wrap items-center gap-0.5 px-1">
      {highlightPalette.map(({ name, value, variable }) => {
        // The value is what the highlight is set to, while the variable only paints the dot with a
        // colour from the style sheet.
        const label = translate("formatToolbar.valueHighlight", { value: translate(name) })
        return (
          <button
            key={value}
            type="button"
            title={label}
            aria-label={label}
            className="color-swatch"
            onClick={runThenLeave(() => formatActions.setHighlight(value))}
          >
            <span
              className="size-4.5 rounded-full shadow-raised"
              style={{ background: `var(${variable})` }}
            />
          </button>
        )
      })}
      <Button
        look="quiet"
        size="sm"
        className="ms-auto"
        onClick={runThenLeave(formatActions.clearColors)}
      >
        {translate("formatToolbar.clear")}
      </Button>
    </div>
  </div>
)

/**
 * Code blocks are left out, so no row is checked when the kind is "code". A style without a kind
 * gets the icon of text. Unlike the colour buttons, a row calls its action alone and doesn't
 * switch the toolbar's mode itself.
 */
export const KindMenu = ({ kind }: { readonly kind: string | null }) => (
  <div
    role="menu"
    aria-label={translate("blockMenu.blockStyle")}
    className="min-h-0 min-w-56 overflow-y-auto p-1.25"
  >
    {blockStyles
      .filter(style => style.kind !== "code")
      .map(style => (
        <button
          key={style.kind}
          type="button"
          role="menuitemradio"
          aria-checked={style.kind === kind}
          data-highlighted={style.kind === kind ? "" : undefined}
          className="menu-row w-full not-data-highlighted:hover:bg-accent/50"
          onClick={() => formatActions.setKind(style.kind)}
        >
          <SlashIcon id={style.kind ?? "text"} />
          <span className="truncate">{blockStyleLabel(style)}</span>
          <RowHint hint={blockStyleHint(style, "toolbar")} />
        </button>
      ))}
  </div>
)
