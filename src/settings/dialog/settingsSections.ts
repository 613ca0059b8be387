/** The sections of the settings, in their order. */
import {
  Database,
  Globe,
  Keyboard,
  type LucideIcon,
  Palette,
  PenLine,
  Shapes,
  Sparkles,
} from "lucide-react"
import type { ComponentType } from "react"
import type { SettingsSection } from "#exchange/settingsSectionIds.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { ShortcutsPage } from "../shortcuts/ShortcutsPage.tsx"
import { AppearanceSection } from "./AppearanceSection.tsx"
import { DataSection } from "./DataSection.tsx"
import { EditorSection } from "./EditorSection.tsx"
import { LanguageSection } from "./LanguageSection.tsx"
import { RelatedNotesSection } from "./RelatedNotesSection.tsx"
import { TypesSection } from "./TypesSection.tsx"

/**
 * One entry of the settings: what identifies it, how it is presented and what it renders.
 */
interface SettingsPage {
  readonly id: SettingsSection
  /**
   * A message key and not the text, so this constant isn't tied to one language.
   */
  readonly label: MessageKey
  readonly icon: LucideIcon
  /**
   * The component itself, not an element, so building the array renders nothing. It gets no props
   * here, so a page has to find its own state, as TypesSection does with the store.
   */
  readonly Page: ComponentType
}

/**
 * The array order is the section order. An id needn't resemble its component: "ai" opens
 * RelatedNotesSection.
 */
export const settingsSections: readonly SettingsPage[] = [
  {
    id: "appearance",
    label: "themeMenu.appearance",
    icon: Palette,
    Page: AppearanceSection,
  },
  { id: "language", label: "settings.languageZone", icon: Globe, Page: LanguageSection },
  { id: "editor", label: "settings.editor", icon: PenLine, Page: EditorSection },
  { id: "ai", label: "aiSettings.section", icon: Sparkles, Page: RelatedNotesSection },
  { id: "types", label: "objectTypes.title", icon: Shapes, Page: TypesSection },
  { id: "data", label: "settings.data", icon: Database, Page: DataSection },
  { id: "shortcuts", label: "appSidebar.keyboardShortcuts", icon: Keyboard, Page: ShortcutsPage },
]
