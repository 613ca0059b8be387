/*
 * Builds the editor page of the settings: whether properties start collapsed, how links look,
 * where links open, and the default note layout. Values are read from stores and written back
 * through their setters, with no local state. Two of the settings are booleans in the store but a
 * choice between two named options on the page, so they are converted in both directions.
 */
import { openInAppStore, setOpenInApp } from "#core/navigation/links/linkSharing.ts"
import {
  editorPrefsStore,
  type LinkStyle,
  setLinkStyle,
  setPropertiesCollapsedDefault,
} from "#data/prefs/editorPrefs.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Choices } from "#shared/controls/Choices.tsx"
import { Setting, SettingsPageHeading } from "#shared/controls/SettingsHeadings.tsx"
import { isDesktopBrowser } from "#shared/lib/platform.ts"
import { LayoutDefaultSetting } from "./LayoutDefaultSetting.tsx"

/**
 * A component of its own, so that its store hook runs only where EditorSection renders it, which
 * is in desktop browsers.
 */
const OpenLinksInAppSetting = () => {
  // The boolean becomes "app" or "browser" for the control, and onChange turns it back: choosing
  // "app" stores true, choosing "browser" stores false.
  const opensInApp = useStateStore(openInAppStore, ({ openInApp }) => openInApp)
  const title = translate("appLinks.settingTitle")
  return (
    <Setting name="open-links-in-app" title={title} hint={translate("appLinks.settingHint")}>
      <Choices
        label={title}
        value={opensInApp ? "app" : "browser"}
        onChange={choice => setOpenInApp(choice === "app")}
        options={[
          { value: "browser", label: translate("appLinks.settingBrowser") },
          { value: "app", label: translate("appLinks.settingApp") },
        ]}
      />
    </Setting>
  )
}

export const EditorSection = () => {
  // propertiesCollapsed is a boolean, shown as "collapsed" or "expanded"; linkStyle already has
  // the values of its options and is passed through unchanged.
  const { propertiesCollapsed, linkStyle } = useStateStore(editorPrefsStore, state => state)
  const properties = translate("settings.propertiesDefault")
  const links = translate("settings.linkStyle")
  return (
    <>
      <SettingsPageHeading hint={translate("settings.editorHint")}>
        {translate("settings.editor")}
      </SettingsPageHeading>
      <Setting
        name="properties-default"
        title={properties}
        hint={translate("settings.propertiesDefaultHint")}
      >
        <Choices
          label={properties}
          value={propertiesCollapsed ? "collapsed" : "expanded"}
          onChange={choice => setPropertiesCollapsedDefault(choice === "collapsed")}
          options={[
            { value: "expanded", label: translate("settings.propertiesExpanded") },
            { value: "collapsed", label: translate("settings.propertiesCollapsed") },
          ]}
        />
      </Setting>
      <Setting name="link-style" title={links} hint={translate("settings.linkStyleHint")}>
        <Choices<LinkStyle>
          label={links}
          value={linkStyle}
          onChange={setLinkStyle}
          options={[
            { value: "chip", label: translate("settings.linkStyleChip") },
            { value: "link", label: translate("settings.linkStyleLink") },
          ]}
        />
      </Setting>
      {isDesktopBrowser() && <OpenLinksInAppSetting />}
      <Setting
        name="note-layout"
        title={translate("noteLayout.systemSetting")}
        hint={translate("noteLayout.systemHint")}
      >
        <LayoutDefaultSetting />
      </Setting>
    </>
  )
}
