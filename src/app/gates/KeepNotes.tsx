/*
 * Packs the notes on this device into a zip file and downloads it, after asking for the owner's
 * password where that is needed. `useKeptNotes` holds all the state except the typed password, and
 * `KeepNotes` takes its whole result as props, so the state lives in whichever component calls the
 * hook. `begin` either packs at once or brings up `OwnersPassword`, whose form calls `keep`.
 * `kept` ends as the packed library itself, and `SavedNotes` puts its counts into words.
 */
import { type FormEvent, useState } from "react"
import { accountLabel } from "#data/account/account.ts"
import type { AccountSwitchHold } from "#data/account/accountSwitch.ts"
import { type DeviceLibrary, packDeviceLibrary } from "#exports/deviceLibrary.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import { TextField } from "#shared/controls/Field.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { downloadBlob } from "#shared/lib/downloads.ts"

type Held = NonNullable<AccountSwitchHold["held"]>

/** `asked`: the owner's password is being asked for. */
type KeptNotes = "none" | "asked" | "packing" | "failed" | DeviceLibrary

/** Exports the notes on the device as a file. Someone else needs the owner's password for that. */
export const useKeptNotes = ({ owner, isLost, prove }: Held) => {
  const [kept, setKept] = useState<KeptNotes>("none")
  const [problem, setProblem] = useState<"known" | "busy" | null>(null)
  // `isLost` counts only on the first render, and then no password is asked for. Otherwise this
  // turns true once a password has been accepted.
  const [isProven, setProven] = useState(isLost)
  const keep = async (password = "") => {
    setKept("packing")
    setProblem(null)
    try {
      // `known` and `busy` are the two refusals. Both lead back to the form with their own
      // message, and any other answer counts as proof.
      const state = isProven ? "proven" : await prove(password)
      if (state === "known" || state === "busy") {
        setProblem(state)
        return setKept("asked")
      }
      // Set before packing starts. If packing then fails, another try goes straight to packing
      // instead of asking for the password again.
      setProven(true)
      const library = await packDeviceLibrary()
      downloadBlob(library.file, `morvi-os-${todayString()}.zip`)
      setKept(library)
    } catch (error) {
      // Also reached when `prove` itself throws. The proof is still open then, so the button in
      // the error message leads back to the password.
      console.error("[session] the notes of this device as a file", error)
      setKept("failed")
    }
  }
  // With the proof given, `keep` never looks at its empty default password.
  const begin = () => (isProven ? keep() : setKept("asked"))
  return { owner, kept, problem, isProven, begin, keep }
}

const SavedNotes = ({ notes, withoutText, withoutFiles }: DeviceLibrary) => (
  <>
    {translate("sessionGuard.notesKept", { count: notes })}
    {withoutText > 0 && ` ${translate("sessionGuard.notesWithoutText", { count: withoutText })}`}
    {withoutFiles > 0 && ` ${translate("sessionGuard.notesWithoutFiles", { count: withoutFiles })}`}
  </>
)

const problems = {
  known: "sessionGuard.ownerPasswordWrong",
  busy: "sessionGuard.ownerBusy",
} as const

const OwnersPassword = ({ owner, kept, problem, keep }: ReturnType<typeof useKeptNotes>) => {
  const [password, setPassword] = useState("")
  const submit = (event: FormEvent) => {
    event.preventDefault()
    // Nothing waits for the result, as `keep` catches its own errors and reports through `kept`
    // and `problem`.
    void keep(password)
  }
  // A missing owner and an empty label both end in the text for an unknown account.
  const account = (owner && accountLabel(owner)) || translate("sessionGuard.unknownAccount")
  return (
    <form className="mt-5 flex flex-wrap items-start gap-2" onSubmit={submit}>
      <TextField
        className="min-w-40 flex-1"
        label={translate("sessionGuard.ownerPassword", { account })}
        type="password"
        autoComplete="off"
        autoFocus
        required
        value={password}
        onChange={event => setPassword(event.target.value)}
        {...(problem && { error: translate(problems[problem]) })}
      />
      <Button type="submit" className="mt-6.5" disabled={kept === "packing"}>
        {translate("sessionGuard.keepNotes")}
      </Button>
    </form>
  )
}

/** Offers to save the notes as a file before anything happens to them on this device. */
export const KeepNotes = (notes: ReturnType<typeof useKeptNotes>) => {
  const { kept, isProven, begin } = notes
  // The form stays mounted while the password is checked, so what was typed is still there after a
  // refusal. Once `isProven` is true, packing continues under the message with the disabled
  // button.
  if (kept === "asked" || (kept === "packing" && !isProven)) return <OwnersPassword {...notes} />
  // All other states are strings, so an object can only be the finished library.
  const isKept = typeof kept === "object"
  return (
    <InlineAlert
      kind={isKept ? "success" : kept === "failed" ? "error" : "info"}
      className="mt-5"
      action={
        !isKept && (
          <Button size="sm" disabled={kept === "packing"} onClick={begin}>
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
