/** The sections of the settings, which guides open by their ids, in display order. */
const settingsSectionIds = [
  "appearance",
  "language",
  "editor",
  "ai",
  "types",
  "data",
  "shortcuts",
] as const

export type SettingsSection = (typeof settingsSectionIds)[number]

export const isSettingsSection = (name: unknown): name is SettingsSection =>
  settingsSectionIds.includes(name as SettingsSection)
