/*
 * Explains that the database didn't open and offers ways to go on. `failure.shell` divides the
 * screen in two: it picks the texts, and without it there is also a button that copies the address
 * and, in a browser on a Mac, a link to the desktop application if the deployment has one.
 * `CopyAddress` merely reports that copying was refused, and the screen then shows the address as
 * text to select. `Details` lists the same failure for a person who helps.
 */
import { ExternalLink } from "lucide-react"
import { useState } from "react"
import { type OpenFailure, recordManualRetry } from "#data/open/openRecovery.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { Button } from "#shared/controls/Button.tsx"
import { deployment } from "#shared/lib/buildInfo.ts"
import { isMacBrowser } from "#shared/lib/platform.ts"
import { reloadPage } from "../session/saveBeforeLeaving.ts"
import { GateCard, GateWindow } from "./GateCard.tsx"

/** Copies the address, which can be opened in another browser. */
const CopyAddress = ({ onRefused }: { onRefused: () => void }) => {
  // Never set back, so the button keeps saying that the address was copied.
  const [copied, setCopied] = useState(false)
  const copy = async () => {
    try {
      // Rejects when the browser denies access to the clipboard. Where `navigator.clipboard`
      // doesn't exist at all, this line throws, and the same `catch` handles it.
      await navigator.clipboard.writeText(location.href)
      setCopied(true)
    } catch {
      onRefused()
    }
  }
  return (
    <Button size="lg" onClick={copy}>
      {translate(copied ? "openDbFailed.copied" : "openDbFailed.copyUrl")}
    </Button>
  )
}

/** Details for a person who helps. Their terms aren't translated. */
const Details = ({ failure }: { failure: OpenFailure }) => {
  const yesOrNo = (value: boolean) => translate(value ? "openDbFailed.yes" : "openDbFailed.no")
  // Appended to the error, so that a timeout reads as the error followed by the translated note in
  // brackets. Otherwise it is empty and the error stands alone.
  const late = failure.timedOut ? ` (${translate("openDbFailed.timedOut")})` : ""
  // The terms also serve as React keys, so no two rows may share one. Values must be strings,
  // hence the conversion of the attempt number.
  const facts: readonly (readonly [term: string, value: string])[] = [
    ["kind", failure.kind],
    ["error", failure.error + late],
    ["attempt", String(failure.attempt)],
    ["OPFS", yesOrNo(failure.opfs)],
    ["SharedWorker", yesOrNo(failure.sharedWorker)],
    ["Web Locks", yesOrNo(failure.webLocks)],
    ["app", yesOrNo(failure.shell)],
  ]
  return (
    <details className="mt-5 text-compact text-muted-foreground">
      <summary className="w-fit cursor-default rounded-xs touch:py-3">
        {translate("openDbFailed.details")}
      </summary>
      <dl className="mt-2 grid grid-cols-[auto_1fr] gap-x-5 gap-y-0.5 tabular-nums select-text">
        {facts.map(([term, value]) => (
          <div key={term} className="contents">
            <dt>{term}</dt>
            <dd className="text-foreground">{value}</dd>
          </div>
        ))}
      </dl>
    </details>
  )
}

/**
 * Expects that a download address exists; the screen checks that before it renders this.
 */
const DesktopOffer = () => (
  <p className="mt-3.5 text-muted-foreground">
    {translate("openDbFailed.desktopHint")}{" "}
    <a
      href={deployment.desktopDownload}
      target="_blank"
      rel="noreferrer"
      className="inline-flex items-center gap-1 text-foreground underline underline-offset-4"
    >
      {translate("openDbFailed.downloadMac")}
      <ExternalLink aria-hidden className="size-3.5" />
    </a>
  </p>
)

/**
 * Shown instead of the application when its database could not be opened, not even after a reload.
 */
export const OpenDatabaseFailedScreen = ({ failure }: { failure: OpenFailure }) => {
  useLanguage()
  // Once shown, the address stays, even if a later attempt to copy succeeds.
  const [showsAddress, setShowsAddress] = useState(false)
  // `kind` is part of the text keys, so each kind needs four texts: `title` and `body` for the
  // browser, `titleApp` and `bodyApp` for the application.
  const { kind, shell } = failure
  const retry = () => {
    // Has to come before the reload, which throws away everything this page holds in memory,
    // including `failure`.
    recordManualRetry(failure)
    reloadPage()
  }
  return (
    <GateWindow>
      <GateCard
        role="alert"
        data-open-db-failed={shell ? "app" : "web"}
        data-open-db-kind={kind}
        title={translate(`openDbFailed.${kind}.${shell ? "titleApp" : "title"}`)}
        hint={translate(`openDbFailed.${kind}.${shell ? "bodyApp" : "body"}`)}
        actions={
          <>
            <Button look="primary" size="lg" onClick={retry}>
              {translate("openDbFailed.retry")}
            </Button>
            {!shell && <CopyAddress onRefused={() => setShowsAddress(true)} />}
          </>
        }
      >
        {!shell && isMacBrowser() && deployment.desktopDownload && <DesktopOffer />}
        <Details failure={failure} />
        {showsAddress && (
          <p className="mt-3.5" role="status">
            {translate("openDbFailed.copyFailed")}{" "}
            <span className="break-all select-text">{location.href}</span>
          </p>
        )}
      </GateCard>
    </GateWindow>
  )
}
