/** Edits one of the user's themes, which is shown on the page meanwhile. */
import { Download, TriangleAlert } from "lucide-react"
import { type ReactNode, useState } from "react"
import { themeEditor } from "#core/navigation/dialogs/dialogStores.ts"
import { InlineTextField } from "#editor/fields/InlineTextField.tsx"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { Select } from "#shared/controls/Select.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import { isHexColor, opaqueHex } from "#shared/lib/theme/hexColor.ts"
import {
  type ColorTokenName,
  keyTokenNames,
  type ThemeTokenGroup,
  themeTokens,
} from "#shared/lib/theme/themeTokens.ts"
import {
  editThemeToken,
  type FontId,
  type FontSlot,
  fontSlots,
  radiusSteps,
  type ThemeRadius,
  themeContrastIssues,
  themeFontStacks,
  type UserTheme,
} from "#shared/lib/theme/userTheme.ts"
import { longestThemeName } from "./themeFile.ts"
import { exportThemeFile, updateUserTheme, userThemes } from "./userThemes.ts"

/**
 * A row doesn't change `value` itself. It calls `onChange` and shows the new colour once the
 * parent passes it back.
 */
interface ThemeColorRowProps {
  readonly label: string
  readonly value: string
  readonly onChange: (color: string) => void
  /** Whether the colour is hard to read in combination with another one. */
  readonly warn?: boolean
  /** Whether the label is the name of a token. */
  readonly mono?: boolean
  /** Whether the user has changed the colour. */
  readonly edited?: boolean
}

/**
 * The picker and the text field set the same colour at different times. The picker reports at once
 * and adds the digits after the sixth again, so `#11223380` changed to `#445566` gives
 * `#44556680`. The text field reports on blur, which keeps half-typed colours out of the theme.
 */
const ThemeColorRow = ({
  label,
  value,
  onChange,
  warn = false,
  mono = false,
  edited = false,
}: ThemeColorRowProps) => {
  // What is being typed, or null if nothing is. The field shows `draft ?? value`, so an empty
  // draft stays empty and doesn't bring the old colour back.
  const [draft, setDraft] = useState<string | null>(null)
  const finish = () => {
    const typed = draft?.trim()
    // A text that is no hex colour after trimming is dropped without a message. The draft is
    // cleared in either case, so that the field follows the theme again, for example when the
    // picker is used next.
    if (isHexColor(typed)) onChange(typed)
    setDraft(null)
  }
  return (
    <div data-color-row="" className="flex min-h-8 items-center gap-2">
      <input
        type="color"
        aria-label={label}
        value={opaqueHex(value)}
        // The browser's colour picker has no transparency, so the token keeps its own.
        onChange={event => onChange(event.target.value + value.slice(7))}
        className="size-6 flex-none cursor-pointer rounded-md border-0 bg-transparent p-0 [&::-webkit-color-swatch]:border [&::-webkit-color-swatch]:border-solid [&::-webkit-color-swatch]:border-control"
      />
      <span
        className={classNames(
          "min-w-0 flex-1 truncate",
          mono && "font-mono text-xs",
          edited && "font-semibold",
        )}
      >
        {label}
      </span>
      {warn && (
        <TriangleAlert
          role="img"
          aria-label={translate("themeMenu.lowContrast")}
          className="size-4 flex-none text-warning"
        />
      )}
      <input
        type="text"
        spellCheck={false}
        aria-label={label}
        value={draft ?? value}
        onChange={event => setDraft(event.target.value)}
        onBlur={finish}
        onKeyDown={event => {
          // Only blurs, as `finish` runs on blur anyway; calling it here too would report the
          // colour twice.
          if (event.key === "Enter") event.currentTarget.blur()
          if (event.key !== "Escape") return
          // This Escape only ends the typing and is kept from handlers further up. The focus stays
          // in the field, and the blur that comes later finds no draft.
          event.stopPropagation()
          setDraft(null)
        }}
        className="field h-7! w-24! flex-none font-mono text-xs!"
      />
    </div>
  )
}

type KeyToken = (typeof keyTokenNames)[number]

/**
 * The type asks for a label for each key token, so adding a key token without one fails the type
 * check.
 */
const keyLabels: Readonly<Record<KeyToken, MessageKey>> = {
  background: "themeMenu.key_background",
  sidebar: "themeMenu.key_sidebar",
  foreground: "themeMenu.key_foreground",
  "muted-foreground": "themeMenu.key_muted_foreground",
  border: "themeMenu.key_border",
  primary: "themeMenu.key_primary",
  accent: "themeMenu.key_accent",
  warning: "themeMenu.key_warning",
  danger: "themeMenu.key_danger",
  "find-hit": "themeMenu.key_find_hit",
}

/**
 * The type asks for a label for each radius. The control works with texts, so a radius goes there
 * and back as one: 0.25 is offered as "0.25" and becomes a number again before it is stored.
 */
const radiusLabels: Readonly<Record<ThemeRadius, MessageKey>> = {
  0: "themeMenu.radiusNone",
  0.25: "themeMenu.radiusSmall",
  0.625: "themeMenu.radiusMedium",
  1: "themeMenu.radiusLarge",
}

/**
 * Shape tokens are left out of the list of colours, so their group needs no heading among the
 * messages.
 */
type ColorGroup = Exclude<ThemeTokenGroup, "shape">

/**
 * Worked out once when the module is loaded, since it depends on no theme. Tokens marked as key
 * are left out, as the key colours have rows of their own at the top. The cast to `ColorGroup`
 * relies on the filter having removed `shape`.
 */
const otherTokens = groupBy(
  themeTokens.filter(({ group, key }) => group !== "shape" && !key),
  ({ group }) => group as ColorGroup,
)

const Section = ({ title, children }: { readonly title: string; readonly children: ReactNode }) => (
  <section className="grid gap-1 border-t border-border px-4 py-3.5">
    <h3 className="mb-1 text-xs font-medium text-muted-foreground">{title}</h3>
    {children}
  </section>
)

/**
 * `Slot` ties the font ids to their slot, so that a font of one slot can't be offered for another.
 * The change copies `fonts` and replaces this slot alone, which leaves the other slots as they
 * are.
 */
const FontRow = <Slot extends FontSlot>({
  slot,
  theme,
}: {
  readonly slot: Slot
  readonly theme: UserTheme
}) => {
  const label = translate(`themeMenu.font_${slot}`)
  // `Object.keys` only promises texts, hence the cast. The options come in the order of the font
  // table, and each id needs a message of its own, since the key is put together from it.
  const ids = Object.keys(themeFontStacks[slot]) as FontId<Slot>[]
  return (
    <div className="flex items-center gap-3">
      <span className="flex-1">{label}</span>
      <Select
        label={label}
        className="w-40"
        value={theme.fonts[slot] as FontId<Slot>}
        onChange={id =>
          updateUserTheme(theme.id, now => ({ ...now, fonts: { ...now.fonts, [slot]: id } }))
        }
        options={ids.map(id => ({
          value: id,
          label: translate(`themeMenu.fontOption_${id}` as MessageKey),
        }))}
      />
    </div>
  )
}

/**
 * Kept outside the component so that it stays the same function. React calls a ref callback again
 * when it gets a new one, so one written inline would take the focus away from a field on each
 * render. React also calls it with null on unmount, which the `?.` covers.
 */
const takeFocus = (editor: HTMLElement | null): void => editor?.focus({ preventScroll: true })

/**
 * Holds no copy of the theme. Name, colours, fonts and radius are written with `updateUserTheme`,
 * and the changed theme comes back from the store as the prop.
 */
const Editor = ({ theme }: { readonly theme: UserTheme }) => {
  useLanguage()
  // `id` is also the key of the name field, so that switching to another theme makes a new field
  // and doesn't carry over a name that is still being typed.
  const { id, colors, edited, scheme, radius } = theme
  const issues = themeContrastIssues(theme)
  // Both colours of an issue are marked, since changing either can solve it. Two issues with the
  // same background mark three colours, because the set holds the background once.
  const warned = new Set(issues.flatMap(({ fg, bg }) => [fg, bg]))
  // Takes the token first and gives back the handler for its row. The change starts from `now`,
  // the theme at the time of the update, and not from the `theme` of this render, which may be
  // older by then.
  const setColor = (token: string) => (color: string) =>
    updateUserTheme(id, now => editThemeToken(now, token, color))
  // The rows need a colour in any case, so a token that the theme has none for is shown in black.
  const colorOf = (name: string) => colors[name as ColorTokenName] ?? "#000000"
  // Key tokens have a translated label. An issue may also concern another token, which is then
  // called by its own name.
  const labelOf = (name: ColorTokenName) =>
    Object.hasOwn(keyLabels, name) ? translate(keyLabels[name as KeyToken]) : name
  return (
    <aside
      // Escape closes it from the start, and after a press on its free space.
      ref={takeFocus}
      tabIndex={-1}
      data-theme-editor=""
      aria-label={translate("themeMenu.editor")}
      onKeyDown={event => {
        // Escape in an input is left to that field, where it ends the typing. Pressed on a button
        // or on the free space, it closes the editor.
        if (event.key === "Escape" && !(event.target instanceof HTMLInputElement)) {
          themeEditor.close()
        }
      }}
      className="floating fixed inset-y-3 right-3 z-50 flex w-85 outline-none max-w-[calc(100vw-24px)] flex-col overflow-y-auto text-sm"
    >
      <header className="flex items-center gap-2 p-4">
        <InlineTextField
          key={id}
          label={translate("themeMenu.themeName")}
          maxLength={longestThemeName}
          value={theme.name}
          onCommit={name => {
            // Trimmed here, so blanks around the name are not stored.
            updateUserTheme(id, now => ({ ...now, name: name.trim() }))
            return true
          }}
          className="flex-1"
          inputClassName="field"
        />
        <Button size="sm" look="primary" onClick={themeEditor.close}>
          {translate("themeMenu.done")}
        </Button>
      </header>
      <Section title={translate("themeMenu.keyColors")}>
        {keyTokenNames.map(name => (
          <ThemeColorRow
            key={name}
            label={labelOf(name)}
            value={colorOf(name)}
            warn={warned.has(name)}
            onChange={setColor(name)}
          />
        ))}
        {issues.length > 0 && (
          <ul data-contrast-issues="" className="mt-1 grid gap-1 text-xs text-muted-foreground">
            {issues.map(({ fg, bg, ratio, min }) => (
              <li key={`${fg}:${bg}`}>
                {translate("themeMenu.contrastIssue", {
                  fg: labelOf(fg),
                  bg: labelOf(bg),
                  ratio: ratio.toFixed(1),
                  min: String(min),
                })}
              </li>
            ))}
          </ul>
        )}
      </Section>
      <Section title={translate("themeMenu.fonts")}>
        {fontSlots.map(slot => (
          <FontRow key={slot} slot={slot} theme={theme} />
        ))}
      </Section>
      <Section title={translate("themeMenu.radius")}>
        <SegmentedControl
          label={translate("themeMenu.radius")}
          value={String(radius)}
          onChange={next =>
            updateUserTheme(id, now => ({ ...now, radius: Number(next) as ThemeRadius }))
          }
          options={radiusSteps.map(step => ({
            value: String(step),
            label: translate(radiusLabels[step]),
          }))}
        />
      </Section>
      <details className="border-t border-border px-4 py-3.5">
        <summary className="cursor-pointer font-medium">{translate("themeMenu.allColors")}</summary>
        <p className="my-1.5 text-compact text-muted-foreground">
          {translate("themeMenu.allColorsHint")}
        </p>
        {[...otherTokens].map(([group, tokens]) => (
          <div key={group} className="mt-3">
            <h4 className="text-xs font-medium text-muted-foreground">
              {translate(`themeMenu.group_${group}`)}
            </h4>
            {tokens.map(({ name }) => (
              <ThemeColorRow
                key={name}
                mono
                label={`--${name}`}
                value={colorOf(name)}
                edited={(edited as readonly string[]).includes(name)}
                onChange={setColor(name)}
              />
            ))}
          </div>
        ))}
      </details>
      <footer className="mt-auto flex items-center gap-2 border-t border-border px-4 py-3 text-compact text-muted-foreground">
        <span className="flex-1">
          {translate(scheme === "dark" ? "themeMenu.themeFixedDark" : "themeMenu.themeFixedLight")}
        </span>
        <Button size="sm" onClick={() => exportThemeFile(theme)}>
          <Download aria-hidden className="size-3.5" />
          {translate("themeMenu.export")}
        </Button>
      </footer>
    </aside>
  )
}

export const ThemeEditor = () => {
  // The dialog store only holds the id, and the theme is looked up in the list of user themes.
  // That way each change reaches the open editor at once, and if no theme has the id, for example
  // after it was removed from the list, nothing is shown.
  const { themeId } = useStateStore(themeEditor.store, state => state)
  const theme = useStateStore(userThemes.store, ({ value: list }) =>
    list.find(({ id }) => id === themeId),
  )
  return theme ? <Editor theme={theme} /> : null
}
