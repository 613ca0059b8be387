/*
 * Builds the page with the switch for related notes. The switch takes its position from
 * useRelatedNotesOn and sends a change to relatedNotes.set without waiting for it, so it keeps no
 * state of its own.
 */
import { relatedNotes, useRelatedNotesOn } from "#core/navigation/notes/relatedNotes.ts"
import { translate } from "#model/i18n/translate.ts"
import { SettingsPageHeading } from "#shared/controls/SettingsHeadings.tsx"
import { SwitchRow } from "./SwitchRow.tsx"

export const RelatedNotesSection = () => {
  // Shared by the section's accessible name and the visible label of the switch.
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
