/** The settings: a list of sections, one of which is shown. */

import {
  Database,
  Globe,
  Keyboard,
  type LucideIcon,
  Orbit,
  Palette,
  PenLine,
  Shapes,
} from "lucide-react"
import { type ComponentType, useRef } from "react"
import {
  closeSettingsDialog,
  focusSettingsClass,
  selectSettingsSection,
  settingsDialogStore,
} from "#core/navigation/dialogs/dialogStores.ts"
import type { SettingsSection } from "#exchange/settingsSectionIds.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Dialog, DialogCloseButton, DialogContent, DialogTitle } from "#shared/controls/Dialog.tsx"
import { markOverflow, showInRow } from "#shared/controls/markOverflow.ts"
import { ShortcutsPage } from "../shortcuts/ShortcutsPage.tsx"
import { AppearanceSection } from "./AppearanceSection.tsx"
import { DataSection } from "./DataSection.tsx"
import { LanguageSection } from "./LanguageSection.tsx"
import { EditorSection, RelatedNotesSection, TypesSection } from "./NotesSections.tsx"

// The sections in their order

interface SettingsPage {
  /**
   * Must be unique in the list: it is the React key of the button and decides which section is
   * current.
   */
  readonly id: SettingsSection
  /**
   * A message key rather than finished text, so that the label is translated at each render and
   * follows the language.
   */
  readonly label: MessageKey
  readonly icon: LucideIcon
  /**
   * Rendered without props, so a page has to get what it needs from stores. TypesSection, for
   * example, reads the chosen class from settingsDialogStore.
   */
  readonly Page: ComponentType
}

/**
 * The order of the buttons in the navigation. A section is added by one entry here, provided that
 * its id belongs to SettingsSection.
 */
const settingsSections: readonly SettingsPage[] = [
  {
    id: "appearance",
    label: "themeMenu.appearance",
    icon: Palette,
    Page: AppearanceSection,
  },
  { id: "language", label: "settings.languageZone", icon: Globe, Page: LanguageSection },
  { id: "editor", label: "settings.editor", icon: PenLine, Page: EditorSection },
  { id: "ai", label: "aiSettings.section", icon: Orbit, Page: RelatedNotesSection },
  { id: "types", label: "objectTypes.title", icon: Shapes, Page: TypesSection },
  { id: "data", label: "settings.data", icon: Database, Page: DataSection },
  { id: "shortcuts", label: "appSidebar.keyboardShortcuts", icon: Keyboard, Page: ShortcutsPage },
]

/** Whether the focus is in a text field, which handles Escape itself. */
const isTyping = (): boolean => {
  // Null or another element, such as a button, fails both checks below and gives false.
  const field = document.activeElement
  if (field instanceof HTMLTextAreaElement) return true
  // Checkboxes and radio buttons are inputs too, but nothing is typed in them, so Escape may close
  // the dialog from there. Every other input type counts as a text field.
  return field instanceof HTMLInputElement && field.type !== "checkbox" && field.type !== "radio"
}

/**
 * Open state, section and class all come from settingsDialogStore, so other parts of the app can
 * open the dialog at a given place. The button for the types goes through focusSettingsClass(null)
 * instead of selectSettingsSection, so that it leads back to the list even while one type is
 * shown.
 */
export const SettingsDialog = () => {
  // Called for its subscription alone: a new language renders the dialog again, and the translate
  // calls then return the new texts.
  useLanguage()
  const panel = useRef<HTMLDivElement>(null)
  // classId is part of the content's key as well, so going from the list to one type, or between
  // types, mounts the page afresh. Local state in a page is lost at that point, along with the
  // scroll position.
  const { open, section, classId } = useStateStore(settingsDialogStore, state => state)
  // Undefined if no entry has this id; the navigation is then shown beside an empty content area.
  const shown = settingsSections.find(({ id }) => id === section)
  return (
    <Dialog open={open} onOpenChange={isOpen => !isOpen && closeSettingsDialog()}>
      <DialogContent
        ref={panel}
        plain
        data-settings=""
        title={translate("settings.title")}
        description={translate("settings.description")}
        width="xl"
        className="h-[min(720px,calc(100%-var(--keyboard,0px)-2rem))] max-h-none! md:flex-row!"
        onOpenAutoFocus={event => {
          // Stops the dialog from focusing its first control on opening. The panel takes the focus
          // instead, which keeps it inside the dialog for the keyboard without marking a button.
          event.preventDefault()
          panel.current?.focus()
        }}
        onEscapeKeyDown={event => {
          // Preventing the default keeps the dialog open, so that Escape in a text field doesn't
          // close all the settings.
          if (isTyping()) event.preventDefault()
        }}
      >
        <nav
          ref={markOverflow}
          aria-label={translate("settings.sections")}
          data-settings-nav=""
          className="flex flex-none gap-0.5 overflow-x-auto p-2 max-md:me-12 max-md:[scrollbar-width:none] max-md:fade-ends max-md:[--fade:44px] md:w-52 md:flex-col md:bg-muted/60 md:p-3"
        >
          <DialogTitle className="px-2.5 pt-1.5 pb-3 text-base font-semibold max-md:sr-only">
            {translate("settings.title")}
          </DialogTitle>
          {settingsSections.map(({ id, label, icon: Icon }) => (
            <button
              key={id}
              ref={id === section ? showInRow : null}
              type="button"
              aria-current={id === section ? "page" : undefined}
              onClick={() =>
                id === "types" ? focusSettingsClass(null) : selectSettingsSection(id)
              }
              className="flex h-8 flex-none items-center gap-2.5 rounded-md px-2.5 text-sm whitespace-nowrap transition-colors hover:bg-accent aria-[current=page]:bg-background aria-[current=page]:font-medium aria-[current=page]:shadow-raised max-md:h-11"
            >
              <Icon aria-hidden className="size-4 opacity-70" />
              {translate(label)}
            </button>
          ))}
        </nav>
        <div
          // The key makes every section begin at its top.
          key={`${section} ${classId}`}
          data-settings-content={section}
          className="min-h-0 min-w-0 flex-1 overflow-y-auto px-5 py-6 text-sm md:ps-8 md:pe-12"
        >
          {shown && <shown.Page />}
        </div>
        <DialogCloseButton />
      </DialogContent>
    </Dialog>
  )
}
