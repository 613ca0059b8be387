/** The settings for notes: their layout, how they are edited, their types, and related notes. */
import { useState } from "react"
import { settingsDialogStore } from "#core/navigation/dialogs/dialogStores.ts"
import { openInAppStore, setOpenInApp } from "#core/navigation/links/linkSharing.ts"
import { relatedNotes, useRelatedNotesOn } from "#core/navigation/notes/relatedNotes.ts"
import {
  countLayoutChanges,
  type NoteLayout,
  type NoteLayoutDefaults,
  noteLayoutDefaults,
  noteLayoutLabel,
  systemLayout,
  withSystemLayout,
  withTypeLayout,
} from "#data/objects/noteLayouts.ts"
import {
  editorPrefsStore,
  type LinkStyle,
  setLinkStyle,
  setPropertiesCollapsedDefault,
} from "#data/prefs/editorPrefs.ts"
import { translate } from "#model/i18n/translate.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { useClassDefinition } from "#objects/classEditor/PropertySettingsPopover.tsx"
import { ClassSettings } from "#objects/types/ClassSettings.tsx"
import { ObjectTypesList } from "#objects/types/ObjectTypesList.tsx"
import { AlertDialog, AlertDialogAction, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"
import { Choices } from "#shared/controls/SegmentedControl.tsx"
import { Setting, SettingsPageHeading, SwitchRow } from "#shared/controls/SettingsHeadings.tsx"
import { isDesktopBrowser } from "#shared/lib/platform.ts"

// The layout of notes without one of their own, for all notes or for one type

type Choice = NoteLayout | "default"

interface Pending {
  /**
   * Worked out when the choice is made, so confirming saves exactly the defaults for which the
   * notes were counted.
   */
  readonly next: NoteLayoutDefaults
  /** The number of notes whose layout would change. */
  readonly count: number
  /**
   * Used for the wording of the dialog only. For a type that returns to the default, it is the
   * general layout.
   */
  readonly layout: NoteLayout
}

/**
 * Used twice: EditorSection renders it without a classId for the general default, and TypesSection
 * hands it to ClassSettings, which can give it the id of a type.
 */
const LayoutDefaultSetting = ({ classId }: { readonly classId?: string }) => {
  // The stored defaults are the source of the selected option. Local state holds only a change
  // that hasn't been confirmed.
  const { value: defaults, ready } = useStateStore(noteLayoutDefaults.store, state => state)
  const [pending, setPending] = useState<Pending | null>(null)
  // Nothing can be chosen before the stored defaults are ready, since a new value is always
  // derived from the old one. All hooks stand above this line and so run at every render.
  if (!ready) return null
  const system = systemLayout(defaults)
  const label = (layout: NoteLayout) => translate(noteLayoutLabel(layout))
  // A type without an entry shows "default", not the layout it ends up with. If the general layout
  // is "document", such a type shows the option that follows the system, with "document" in its
  // label. An entry equal to the general layout still shows as a choice of its own.
  const own: Choice = classId ? (defaults.types?.[classId] ?? "default") : system
  // Either saves the choice at once or puts it in pending for the dialog. Cancelling needs no
  // undo, because the store hasn't been changed by then.
  const choose = (choice: Choice) => {
    // Null tells withTypeLayout that the type has no layout of its own.
    const layout = choice === "default" ? null : choice
    // Both helpers return a full set of defaults. Their result is compared with the current set
    // below, so defaults itself must stay unchanged.
    const next = classId
      ? withTypeLayout(defaults, classId, layout)
      : withSystemLayout(defaults, layout ?? system)
    // The store is read directly, because the notes matter only at the moment of a choice. A
    // subscription would render the setting again whenever they change.
    const count = countLayoutChanges(outlineStore.getState().objects.values(), defaults, next)
    // For example, if 12 notes would change, the dialog opens with a count of 12 and saves nothing
    // until it is confirmed. If the count is 0, there is nothing to warn about and the new
    // defaults are saved without a question.
    if (count) setPending({ next, count, layout: layout ?? system })
    else void noteLayoutDefaults.set(next)
  }
  return (
    <>
      <Choices<Choice>
        label={translate("noteLayout.menu")}
        value={own}
        onChange={choose}
        options={[
          ...(classId
            ? [
                {
                  value: "default" as const,
                  label: translate("noteLayout.followSystem", { layout: label(system) }),
                },
              ]
            : []),
          { value: "outline", label: label("outline") },
          { value: "document", label: label("document") },
        ]}
      />
      {pending && (
        <AlertDialog
          open
          onOpenChange={isOpen => !isOpen && setPending(null)}
          title={translate("noteLayout.confirmTitle", { layout: label(pending.layout) })}
          description={translate("noteLayout.confirmBody", {
            count: pending.count,
            layout: label(pending.layout),
          })}
        >
          <AlertDialogCancel>{translate("noteLayout.cancel")}</AlertDialogCancel>
          <AlertDialogAction onClick={() => void noteLayoutDefaults.set(pending.next)}>
            {translate("noteLayout.confirm")}
          </AlertDialogAction>
        </AlertDialog>
      )}
    </>
  )
}

/**
 * Kept apart from EditorSection so that the subscription exists only where the setting is shown,
 * in desktop browsers.
 */
const OpenLinksInAppSetting = () => {
  // Stored as a boolean but offered as two named options. Comparing the choice with "app" gives
  // the boolean back, so "browser" becomes false.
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

/**
 * Combines settings from three places: the editor preferences, the link sharing store and the note
 * layout defaults. The first are read here; the other two are read by the components that show
 * them, so a change there needn't render the whole page.
 */
export const EditorSection = () => {
  // Subscribes to the whole preferences state. Only propertiesCollapsed needs converting, to
  // "collapsed" or "expanded" and back; linkStyle is passed on as it is.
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

/** The settings of the chosen type, or the list of types if there is none. */
export const TypesSection = () => {
  // The class definition hook has to run at every render, so a missing classId is replaced by a
  // string instead of skipping the call. The list of types appears whenever no definition comes
  // back, which also covers an id that no longer matches a type. ClassSettings receives
  // LayoutDefaultSetting as a component, not as an element, and so can decide on its props.
  const def = useClassDefinition(useStateStore(settingsDialogStore, state => state.classId) ?? "")
  return def ? (
    <ClassSettings def={def} LayoutDefaultSetting={LayoutDefaultSetting} />
  ) : (
    <ObjectTypesList />
  )
}

/**
 * The switch shows what useRelatedNotesOn reports, not the last click. The handler passes the new
 * value to relatedNotes.set and doesn't wait for the result.
 */
export const RelatedNotesSection = () => {
  // Names both the section, for screen readers, and the switch inside it, so the two can't drift
  // apart.
  const label = translate("rightPanel.related")
  return (
    <>
      <SettingsPageHeading hint={translate("aiSettings.hint")}>
        {translate("aiSettings.section")}
      </SettingsPageHeading>
      <section aria-label={label} data-setting="ai-related">
        <SwitchRow
          data-guide-anchor="ai-related"
          label={label}
          hint={
            <>
              {translate("aiSettings.relatedAbout")}
              <br />
              {translate("aiSettings.relatedStart")}
            </>
          }
          checked={useRelatedNotesOn()}
          onChange={on => void relatedNotes.set(on)}
        />
      </section>
    </>
  )
}
