/*
 * Builds the appearance page of the settings: theme, colour scheme, contrast, reading font and
 * graph shape. The section keeps no local copy of a setting. Current values come from themeStore,
 * the list of the user's themes and the preferences, and a choice is handed straight to a setter.
 * The chosen theme steers much of the page: its id decides which action buttons appear, whether
 * the matrix switches are shown, and whether light and dark can be chosen at all. The picture
 * beside each theme is drawn from that theme's tokens, in the scheme worked out for it.
 */
import { useMemo, useRef } from "react"
import { lazyComponent } from "#core/navigation/dialogs/lazyComponents.tsx"
import {
  type GraphShape,
  graphShapePref,
  setGraphShape,
} from "#core/navigation/notes/viewPreferences.ts"
import {
  allThemes,
  setColorMode,
  setColorTheme,
  setContrast,
  themeStore,
} from "#core/navigation/theme/themeStore.ts"
import { setPref, usePref } from "#data/prefs/preference.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Choices } from "#shared/controls/SegmentedControl.tsx"
import { Setting, SettingsPageHeading, SwitchRow } from "#shared/controls/SettingsHeadings.tsx"
import {
  type ColorMode,
  type ContrastChoice,
  fixedScheme,
  isDarkFor,
  systemDark,
  themeById,
  userThemeId,
} from "#shared/lib/theme/themes.ts"
import type { ColorTokenName } from "#shared/lib/theme/themeTokens.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { matrixIntroPref, matrixRainPref, matrixThemeId } from "../matrix/matrixPrefs.ts"
import {
  createThemeFromCurrent,
  deleteUserTheme,
  exportThemeFile,
  importThemeFile,
  openThemeEditor,
  readThemeTokens,
  themeLabel,
  userThemes,
} from "../themes/userThemes.ts"

/** Actions for the user's own themes: editing the shown one, and making or importing others. */
const UserThemeActions = ({ themeId }: { readonly themeId: string }) => {
  // The hidden file input, which the import button clicks, so that importing looks like the other
  // actions. The ref is null until the input is mounted, hence the optional call.
  const picker = useRef<HTMLInputElement>(null)
  // The user's theme behind the shown id, or undefined if the shown theme isn't in their list.
  // Edit, export and delete appear only when it is found. Entries are matched through userThemeId,
  // while the actions take the entry or its own id.
  const own = useStateStore(userThemes.store, ({ value: list }) =>
    list.find(theme => userThemeId(theme) === themeId),
  )
  // A truthy result is an error code that completes a message key: a result of x looks up
  // themeMenu.importError_x. Each code that importThemeFile can return therefore needs a message
  // with that ending.
  const take = async (file: File) => {
    const error = await importThemeFile(file)
    if (error) showErrorToast(translate(`themeMenu.importError_${error}`))
  }
  // A plain function that returns an element, not a component, so it is called inside the markup
  // and must not use hooks that depend on a condition.
  const button = (label: MessageKey, run: () => void) => (
    <Button size="sm" look="outline" onClick={run}>
      {translate(label)}
    </Button>
  )
  return (
    <div data-setting="user-themes" className="mt-2.5 flex flex-wrap gap-1.5">
      {own && (
        <>
          {button("themeMenu.edit", () => openThemeEditor(own.id))}
          {button("themeMenu.export", () => exportThemeFile(own))}
          {button("themeMenu.delete", () => deleteUserTheme(own.id))}
        </>
      )}
      {button("themeMenu.copyCurrent", () => openThemeEditor(createThemeFromCurrent().id))}
      {button("themeMenu.import", () => picker.current?.click())}
      <input
        ref={picker}
        type="file"
        hidden
        accept=".json,application/json"
        aria-label={translate("themeMenu.import")}
        onChange={({ target }) => {
          // The file is taken out before the value is reset, because clearing the value also
          // empties the input's file list. With no list or an empty one, file is undefined and
          // nothing is imported.
          const [file] = target.files ?? []
          // Reset, so that the same file can be chosen again.
          target.value = ""
          // The handler doesn't wait for the import; take shows a returned error itself.
          if (file) void take(file)
        }}
      />
    </div>
  )
}

/**
 * The tokens drawn as dots on the theme's background, in this order. The names are also the React
 * keys, so none may appear twice.
 */
const dots: readonly ColorTokenName[] = ["foreground", "indicator", "type-idea", "type-daily"]

interface ThemeSwatchProps {
  /**
   * Can be a theme that isn't active, so its colours are read by id and set inline. Only the ring
   * around the swatch uses the page's own variable.
   */
  readonly themeId: string
  readonly isDark: boolean
}

/** A small picture of a page in the colours of the theme. */
const ThemeSwatch = ({ themeId, isDark }: ThemeSwatchProps) => {
  // Tokens are read again only when the theme or its scheme changes, so that a render for another
  // reason, such as a new contrast, doesn't repeat the work for every swatch.
  const colors = useMemo(() => readThemeTokens({ themeId, isDark }).colors, [themeId, isDark])
  return (
    <span
      aria-hidden
      className="ms-auto flex flex-none gap-1 rounded-full px-2 py-1.5 shadow-[inset_0_0_0_1px_var(--color-control)]"
      style={{ background: colors.background }}
    >
      {dots.map(name => (
        <span key={name} className="size-2.5 rounded-full" style={{ background: colors[name] }} />
      ))}
    </span>
  )
}

/**
 * The dynamic import lets the font setting load separately from this section. The loader resolves
 * to the named component, not to the module.
 */
const ReadingFontSettingHost = lazyComponent(
  async () => (await import("../themes/ReadingFontSetting.tsx")).ReadingFontSetting,
)

/**
 * A component of its own, so that its two preference hooks run only while the matrix theme is
 * chosen. Called under that condition in AppearanceSection itself, they would change the order of
 * hooks between renders, which React forbids.
 */
const MatrixSettings = () => (
  <div data-setting="matrix" className="mt-2.5 grid gap-2.5">
    <SwitchRow
      label={translate("themeMenu.matrixRain")}
      hint={translate("themeMenu.matrixRainHint")}
      checked={usePref(matrixRainPref)}
      onChange={isOn => setPref(matrixRainPref, isOn)}
    />
    <SwitchRow
      label={translate("themeMenu.matrixIntro")}
      hint={translate("themeMenu.matrixIntroHint")}
      checked={usePref(matrixIntroPref)}
      onChange={isOn => setPref(matrixIntroPref, isOn)}
    />
  </div>
)

export const AppearanceSection = () => {
  // The result is dropped on purpose. The call subscribes the section to the user's themes, so
  // that allThemes() below is read again when that list changes.
  useStateStore(userThemes.store, ({ value: list }) => list)
  const { mode, contrast, theme } = useStateStore(themeStore, state => state)
  const themes = allThemes()
  // Truthy if the theme comes in one scheme only. The scheme choice is then left out and the hint
  // explains why: "dark" gives the fixed dark text, any other truthy value the fixed light one.
  // The stored mode isn't touched.
  const scheme = fixedScheme(themeById(theme, themes))
  const labels = {
    theme: translate("themeMenu.theme"),
    scheme: translate("themeMenu.colorScheme"),
    contrast: translate("settings.contrast"),
    shape: translate("settings.graphShape"),
  }
  return (
    <>
      <SettingsPageHeading hint={translate("settings.appearanceHint")}>
        {translate("themeMenu.appearance")}
      </SettingsPageHeading>
      <Setting name="theme" title={labels.theme} hint={translate("themeMenu.themeHint")}>
        <Choices
          label={labels.theme}
          value={theme}
          onChange={setColorTheme}
          options={themes.map(each => {
            // Worked out for each theme, since a swatch must show the scheme that this theme would
            // get, not the one on screen now. Where systemDark is undefined, the system counts as
            // light.
            const isDark = isDarkFor(each, mode, systemDark?.matches ?? false)
            return {
              value: each.id,
              label: themeLabel(each),
              picture: <ThemeSwatch key={each.id} themeId={each.id} isDark={isDark} />,
            }
          })}
        />
        <UserThemeActions themeId={theme} />
        {theme === matrixThemeId && <MatrixSettings />}
      </Setting>
      <Setting
        name="color-scheme"
        title={labels.scheme}
        hint={translate(
          scheme
            ? scheme === "dark"
              ? "themeMenu.themeFixedDark"
              : "themeMenu.themeFixedLight"
            : "themeMenu.colorSchemeHint",
        )}
      >
        {!scheme && (
          <Choices<ColorMode>
            label={labels.scheme}
            value={mode}
            onChange={setColorMode}
            options={[
              { value: "system", label: translate("themeMenu.system") },
              { value: "light", label: translate("themeMenu.light") },
              { value: "dark", label: translate("themeMenu.dark") },
            ]}
          />
        )}
      </Setting>
      <Setting name="contrast" title={labels.contrast} hint={translate("settings.contrastHint")}>
        <Choices<ContrastChoice>
          label={labels.contrast}
          value={contrast}
          onChange={setContrast}
          options={[
            { value: "default", label: translate("settings.contrastDefault") },
            { value: "high", label: translate("settings.contrastHigh") },
            { value: "system", label: translate("settings.contrastSystem") },
          ]}
        />
      </Setting>
      <Setting
        name="reading-font"
        title={translate("readingFont.title")}
        hint={translate("readingFont.hint")}
      >
        <ReadingFontSettingHost />
      </Setting>
      <Setting name="graph-shape" title={labels.shape} hint={translate("settings.graphShapeHint")}>
        <Choices<GraphShape>
          label={labels.shape}
          value={usePref(graphShapePref)}
          onChange={setGraphShape}
          options={[
            { value: "classic", label: translate("graphView.shapeClassic") },
            { value: "brain", label: translate("graphView.shapeBrain") },
            { value: "3d", label: translate("graphView.shape3d") },
          ]}
        />
      </Setting>
    </>
  )
}
