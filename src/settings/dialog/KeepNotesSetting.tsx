/*
 * Checks the storage permission once after mounting, and offers a button only if the answer is
 * that nobody has been asked yet.
 */
import { useEffect, useState } from "react"
import { isDatabaseInIndexedDb } from "#data/open/storagePlace.ts"
import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Setting } from "#shared/controls/SettingsHeadings.tsx"
import { requestPersistentStorage } from "#shared/lib/pwa/registration.ts"

/**
 * Asks for permission to store the notes permanently. Only shown in browsers that require it and
 * haven't given it. Private windows never do.
 */
export const KeepNotesSetting = () => {
  // Null means that there is nothing to show, either because the check is still running or because
  // no question is needed.
  const [answer, setAnswer] = useState<string | null>(null)
  useEffect(() => {
    if (isDatabaseInIndexedDb()) return
    void requestPersistentStorage().then(state => {
      // Other results are dropped, so a permission settled earlier shows no message.
      if (state === "unasked") setAnswer(state)
    })
  }, [])
  if (!answer) return null
  // Here every result is kept, so the button gives way to a status text: "granted" and "already"
  // count as kept, anything else but "unasked" as denied.
  const ask = async () => setAnswer(await requestPersistentStorage({ isPressed: true }))
  const isKept = answer === "granted" || answer === "already"
  return (
    <Setting
      name="keep-notes"
      title={translate("settings.keepNotes")}
      hint={translate("settings.keepNotesHint")}
    >
      {answer === "unasked" ? (
        <Button onClick={ask}>{translate("settings.keepNotesAsk")}</Button>
      ) : (
        <p role="status" className="text-muted-foreground">
          {translate(isKept ? "settings.keepNotesGranted" : "settings.keepNotesDenied")}
        </p>
      )}
    </Setting>
  )
}
