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
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Choices } from "#shared/controls/Choices.tsx"
import { Setting, SettingsPageHeading } from "#shared/controls/SettingsHeadings.tsx"
import { systemDark } from "#shared/lib/theme/showTheme.ts"
import {
  type ColorMode,
  type ContrastChoice,
  fixedScheme,
  isDarkFor,
  themeById,
} from "#shared/lib/theme/themes.ts"
import { matrixIntroPref, matrixRainPref, matrixThemeId } from "../matrix/matrixPrefs.ts"
import { ThemeSwatch } from "../themes/ThemeSwatch.tsx"
import { themeLabel } from "../themes/themeLabel.ts"
import { UserThemeActions } from "../themes/UserThemeActions.tsx"
import { userThemes } from "../themes/userThemes.ts"
import { SwitchRow } from "./SwitchRow.tsx"

const ReadingFontSettingHost = lazyComponent(
  async () => (await import("../themes/ReadingFontSetting.tsx")).ReadingFontSetting,
)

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
  useStateStore(userThemes.store, ({ value: list }) => list)
  const { mode, contrast, theme } = useStateStore(themeStore, state => state)
  const themes = allThemes()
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
