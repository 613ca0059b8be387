import { useState } from "react"
import { type DeviceLibrary, packDeviceLibrary } from "#exports/deviceLibrary.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { downloadBlob } from "#shared/lib/downloads.ts"

export type KeptNotes = "none" | "packing" | "failed" | DeviceLibrary

export const useKeptNotes = () => {
  const [kept, setKept] = useState<KeptNotes>("none")
  const keep = async () => {
    setKept("packing")
    try {
      const library = await packDeviceLibrary()
      downloadBlob(library.file, `morvi-os-${todayString()}.zip`)
      setKept(library)
    } catch (error) {
      console.error("[session] the notes of this device as a file", error)
      setKept("failed")
    }
  }
  return { kept, keep }
}

const SavedNotes = ({ notes, withoutText, withoutFiles }: DeviceLibrary) => (
  <>
    {translate("sessionGuard.notesKept", { count: notes })}
    {withoutText > 0 && ` ${translate("sessionGuard.notesWithoutText", { count: withoutText })}`}
    {withoutFiles > 0 && ` ${translate("sessionGuard.notesWithoutFiles", { count: withoutFiles })}`}
  </>
)

/** Whatever becomes of the notes on this device, they can be had as a file first. */
export const KeepNotes = ({ kept, keep }: ReturnType<typeof useKeptNotes>) => {
  const isKept = typeof kept === "object"
  return (
    <InlineAlert
      kind={isKept ? "success" : kept === "failed" ? "error" : "info"}
      className="mt-5"
      action={
        !isKept && (
          <Button size="sm" disabled={kept === "packing"} onClick={keep}>
            {translate("sessionGuard.keepNotes")}
          </Button>
        )
      }
    >
      {isKept ? (
        <SavedNotes {...kept} />
      ) : (
        translate(kept === "failed" ? "sessionGuard.keepNotesFailed" : "sessionGuard.keepNotesHint")
      )}
    </InlineAlert>
  )
}
