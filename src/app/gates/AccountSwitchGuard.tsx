/*
 * Asks what to do with unsent changes that belong to another account, behind an overlay that
 * blocks the app until this is settled. The exported component picks the question from
 * held.isLost, and a second screen confirms before anything is discarded. The ways out are signing
 * out and reloading, taking the notes into the current account, or releasing the switch. The state
 * from useKeptNotes is created once at the top, so it survives moving between the screens, and
 * while it is packing the actions of each screen are disabled.
 */
import { useState } from "react"
import { accountLabel, currentAccount, signOutRequest } from "#data/account/account.ts"
import { type AccountSwitchHold, releaseAccountSwitch } from "#data/account/accountSwitch.ts"
import { clearAssetUploads } from "#data/assets/assetUploads.ts"
import { nameKey } from "#exchange/serverTerms.ts"
import { toIssue } from "#model/errors/appError.ts"
import { issueText } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { ProgressBar } from "#shared/controls/Placeholders.tsx"
import { reloadPage } from "../session/saveBeforeLeaving.ts"
import { takeNotesIn } from "../session/takeNotesIn.ts"
import { BlockingOverlay } from "./BlockingOverlay.tsx"
import { GateCard } from "./GateCard.tsx"
import { KeepNotes, useKeptNotes } from "./KeepNotes.tsx"

type Held = NonNullable<AccountSwitchHold["held"]>

const titleId = "account-switch-title"

/**
 * Uses || and not ??, so an empty label falls back to the unknown-account text just as a missing
 * user does.
 */
const labelOf = (user: Parameters<typeof accountLabel>[0] | null | undefined): string =>
  (user && accountLabel(user)) || translate("sessionGuard.unknownAccount")

interface StepProps {
  readonly held: Held
  readonly notes: ReturnType<typeof useKeptNotes>
}

/** Signs out without changing the notes, so that their owner can sign in. */
const useWayBack = () => {
  const [state, setState] = useState<"idle" | "leaving" | "failed">("idle")
  const leave = async () => {
    setState("leaving")
    try {
      // The reload runs only after the request has succeeded. The state then stays at leaving, so
      // the buttons remain disabled until the page goes away; a failure enables them again and
      // shows the alert.
      await signOutRequest()
      reloadPage()
    } catch (error) {
      console.error("[session] back to the other account", error)
      setState("failed")
    }
  }
  const problem = state === "failed" && (
    <InlineAlert kind="error" className="mt-5">
      {translate("access.logoutFailed")}
    </InlineAlert>
  )
  return { leave, isLeaving: state === "leaving", problem }
}

const namesOf = ({ owner }: Held) => ({
  account: labelOf(owner),
  current: labelOf(currentAccount()?.user),
})

/**
 * Asked when the owner's account is not lost. A pending value of null means that the number of
 * changes is unknown, which differs from 0, so it gets a text without a count.
 */
const Choice = ({ held, notes, onDiscard }: StepProps & { readonly onDiscard: () => void }) => {
  const { leave, isLeaving, problem } = useWayBack()
  const names = namesOf(held)
  const isBusy = isLeaving || notes.kept === "packing"
  return (
    <GateCard
      title={translate("sessionGuard.switchTitle")}
      titleId={titleId}
      hint={
        held.pending === null
          ? translate("sessionGuard.switchHintUnknown", names)
          : translate("sessionGuard.switchHint", { count: held.pending, ...names })
      }
      actions={
        <>
          <Button look="primary" size="lg" disabled={isBusy} onClick={leave}>
            {translate("sessionGuard.useOriginal")}
          </Button>
          <Button size="lg" disabled={isBusy} onClick={onDiscard}>
            {translate("sessionGuard.discard")}
          </Button>
        </>
      }
    >
      <KeepNotes {...notes} />
      {problem}
    </GateCard>
  )
}

/**
 * The step is asked before the first try, notes or files while it runs, and failed with the caught
 * error. Only the files step carries a progress value.
 */
type Taking =
  | { readonly step: "asked" | "notes" }
  | { readonly step: "files"; readonly sent: number }
  | { readonly step: "failed"; readonly error: unknown }

const TakingState = ({ taking }: { readonly taking: Taking }) => {
  if (taking.step === "failed") {
    const reason = issueText(toIssue(taking.error))
    return (
      <InlineAlert kind="error" className="mt-5">
        {translate("sessionGuard.takeFailed", { reason })}
      </InlineAlert>
    )
  }
  // sent is a fraction, so 0.426 becomes 42.6 and is shown as 43 percent. The notes step has no
  // figure and gets only the text.
  const isSending = taking.step === "files"
  const text = translate(isSending ? "sessionGuard.takingFiles" : "sessionGuard.takingNotes")
  return (
    <div role="status" className="mt-5 grid gap-3">
      <p className="text-muted-foreground">{text}</p>
      {isSending && <ProgressBar percent={Math.round(taking.sent * 100)} label={text} />}
    </div>
  )
}

/**
 * For notes whose account no longer exists on the server, so that nobody can prove to own them. If
 * the new account has the same name, it probably belongs to their owner, and may take the notes.
 */
const TakeIn = ({ held, notes, onDiscard }: StepProps & { readonly onDiscard: () => void }) => {
  const names = namesOf(held)
  // Compares the two labels through nameKey, not as raw text. A match makes taking the notes the
  // primary button and hides the sign-out button; otherwise signing out is primary.
  const isOwners = nameKey(names.account) === nameKey(names.current)
  const { leave, isLeaving, problem } = useWayBack()
  const [taking, setTaking] = useState<Taking>({ step: "asked" })
  const isTaking = taking.step === "files" || taking.step === "notes"
  const isBusy = isTaking || isLeaving || notes.kept === "packing"
  // The callback gets null in the notes step and a fraction in the files step. Success sets no
  // step here, so the buttons stay disabled after it; a failure enables them for another try and
  // shows KeepNotes again below the error.
  const take = () =>
    takeNotesIn(sent =>
      setTaking(sent === null ? { step: "notes" } : { step: "files", sent }),
    ).catch(error => {
      console.error("[session] the notes of this device into this account", error)
      setTaking({ step: "failed", error })
    })
  return (
    <GateCard
      title={translate("sessionGuard.takeTitle")}
      titleId={titleId}
      hint={translate("sessionGuard.takeHint", names)}
      actions={
        <>
          {!isOwners && (
            <Button look="primary" size="lg" disabled={isBusy} onClick={leave}>
              {translate("access.logout")}
            </Button>
          )}
          <Button
            look={isOwners ? "primary" : "secondary"}
            size="lg"
            disabled={isBusy}
            onClick={take}
          >
            {translate("sessionGuard.take")}
          </Button>
          <Button size="lg" disabled={isBusy} onClick={onDiscard}>
            {translate("sessionGuard.discardNotes")}
          </Button>
        </>
      }
    >
      {taking.step === "asked" ? <KeepNotes {...notes} /> : <TakingState taking={taking} />}
      {taking.step === "failed" && <KeepNotes {...notes} />}
      {problem}
    </GateCard>
  )
}

/**
 * isLost is checked first, so the count is ignored for lost accounts. Otherwise null gives the
 * title without a number, and 3 gives the one with a count of 3.
 */
const discardTitle = (held: Held): string => {
  if (held.isLost) return translate("sessionGuard.discardNotesTitle")
  return held.pending === null
    ? translate("sessionGuard.discardTitleUnknown")
    : translate("sessionGuard.discardTitle", { count: held.pending })
}

const Confirmation = ({ held, notes, onBack }: StepProps & { readonly onBack: () => void }) => {
  const [isDiscarding, setBusy] = useState(false)
  const isBusy = isDiscarding || notes.kept === "packing"
  const discard = async () => {
    // Blocks a second click while the release runs; finally resets the flag, so a failed release
    // leaves the buttons usable. clearAssetUploads is handed over as a callback, not called here.
    setBusy(true)
    // Lets the waiting open go on, which removes this screen.
    await releaseAccountSwitch(clearAssetUploads).finally(() => setBusy(false))
  }
  return (
    <GateCard
      title={discardTitle(held)}
      titleId={titleId}
      hint={translate("sessionGuard.discardHint", { current: labelOf(currentAccount()?.user) })}
      actions={
        <>
          <Button size="lg" disabled={isBusy} onClick={onBack}>
            {translate("sessionGuard.back")}
          </Button>
          <Button look="destructive" size="lg" disabled={isBusy} onClick={discard}>
            {translate(
              held.isLost ? "sessionGuard.discardNotesConfirm" : "sessionGuard.discardConfirm",
            )}
          </Button>
        </>
      }
    >
      <KeepNotes {...notes} />
    </GateCard>
  )
}

/**
 * Shown when the device has unsent changes of another account. Nothing opens until the user decides
 * about them.
 */
export const AccountSwitchGuard = ({ held }: { held: Held }) => {
  const [confirming, setConfirming] = useState(false)
  const notes = useKeptNotes(held)
  // Opening the confirmation unmounts the question. Going back starts it afresh, so an earlier
  // failure to take the notes is no longer shown.
  const Question = held.isLost ? TakeIn : Choice
  return (
    <BlockingOverlay
      aria-labelledby={titleId}
      data-account-switch={confirming ? "confirm" : "choose"}
    >
      {confirming ? (
        <Confirmation held={held} notes={notes} onBack={() => setConfirming(false)} />
      ) : (
        <Question held={held} notes={notes} onDiscard={() => setConfirming(true)} />
      )}
    </BlockingOverlay>
  )
}
