/*
 * Builds the page for language and time zone. The language goes directly to setLanguage. The time
 * zone is automatic as long as no manual zone is stored, and the switch and the picker both follow
 * from that one preference.
 */
import { useState } from "react"
import { usePref } from "#data/prefs/preference.ts"
import { systemTimeZone } from "#model/dates/timeZone.ts"
import { supportedLanguages } from "#model/i18n/languages.ts"
import { setLanguage, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { Choices } from "#shared/controls/SegmentedControl.tsx"
import { Setting, SettingsPageHeading, SwitchRow } from "#shared/controls/SettingsHeadings.tsx"
import { manualTimeZoneAllowed, setManualTimeZone, timeZonePref } from "./manualTimeZone.ts"
import { TimeZonePicker, timeZoneOption } from "./TimeZonePicker.tsx"

const TimeZoneSetting = () => {
  // Passed on to the zone labels, so that they are worded in the current language.
  const language = useLanguage()
  // A falsy value means automatic: the switch is on and the picker hidden. Switching to manual
  // stores the device's zone as the starting value, so the picker opens on the zone that was in
  // use. Switching back stores null.
  const manual = usePref(timeZonePref)
  const device = systemTimeZone()
  // Taken once when the setting mounts, so that all labels refer to the same moment and don't
  // shift between renders.
  const [now] = useState(() => Date.now())
  return (
    <Setting
      name="time-zone"
      title={translate("settings.timeZone")}
      hint={translate("settings.timeZoneHint")}
    >
      <div className="grid gap-2.5">
        <SwitchRow
          label={translate("settings.timeZoneAuto")}
          hint={
            <span data-device-time-zone={device}>
              {translate("settings.timeZoneAutoHint", {
                zone: timeZoneOption(device, now, language).label,
              })}
            </span>
          }
          checked={!manual}
          onChange={isAuto => setManualTimeZone(isAuto ? null : device)}
        />
        {manual && <TimeZonePicker value={manual} device={device} now={now} language={language} />}
        {manual && !manualTimeZoneAllowed() && (
          <p data-time-zone-needs-update="" className="text-compact text-muted-foreground">
            {translate("settings.timeZoneNeedsUpdate")}
          </p>
        )}
      </div>
    </Setting>
  )
}

export const LanguageSection = () => {
  // Besides giving the chosen value, this renders the section again after a change, so that the
  // translate calls below use the new language.
  const language = useLanguage()
  const label = translate("language.label")
  return (
    <>
      <SettingsPageHeading hint={translate("settings.languageZoneHint")}>
        {translate("settings.languageZone")}
      </SettingsPageHeading>
      <Setting name="language" title={label} hint={translate("settings.languageHint")}>
        <Choices
          label={label}
          value={language}
          onChange={setLanguage}
          options={supportedLanguages.map(({ code, name }) => ({
            value: code,
            label: name,
            lang: code,
          }))}
        />
      </Setting>
      <TimeZoneSetting />
    </>
  )
}
