/*
 * Everything drawn here follows one store, `mediaInsertStore`. A link or embed target opens the
 * dialog for it, a pending count above zero shows the saving message and guards the page, and an
 * error opens an alert. Dismissing the alert writes null back, so the same store both opens and
 * closes it.
 */
import { LoaderCircle } from "lucide-react"
import { useLayoutEffect } from "react"
import { lazyWhenOpened } from "#core/navigation/dialogs/lazyComponents.tsx"
import { mediaInsertStore } from "#data/assets/importFiles.ts"
import { issueText } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { AlertDialog, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"

/**
 * The import is dynamic, so the dialog's module does not load together with this one. The hook
 * tests the same field as the dialog's own `open`, and the two must stay in step.
 */
const MediaLinkDialog = lazyWhenOpened(
  async () => (await import("./MediaLinkDialog.tsx")).MediaLinkDialog,
  () => useStateStore(mediaInsertStore, ({ linkTarget }) => linkTarget !== null),
  { typed: true },
)

/**
 * Works like the link dialog above, but with a target of its own in the store, so either can be
 * opened without the other.
 */
const EmbedObjectPicker = lazyWhenOpened(
  async () => (await import("./EmbedObjectPicker.tsx")).EmbedObjectPicker,
  () => useStateStore(mediaInsertStore, ({ embedTarget }) => embedTarget !== null),
  { typed: true },
)

/**
 * The dialogs of slash commands that need an answer first, and the state of running file imports.
 */
export const MediaDialogs = () => {
  useLanguage()
  // The count is reduced to a boolean, so going from two running imports to one leaves the effect
  // below and its listener as they are.
  const isSaving = useStateStore(mediaInsertStore, ({ pending }) => pending > 0)
  const error = useStateStore(mediaInsertStore, state => state.error)
  // The listener exists only while something is pending. The cleanup removes that same function
  // when the last import ends or the component goes away. A layout effect runs before the browser
  // paints, so the page is guarded by the time the message can be seen.
  useLayoutEffect(() => {
    if (!isSaving) return
    // The files would be gone with the page, so the browser asks whether to leave it.
    const holdPage = (event: Event) => event.preventDefault()
    window.addEventListener("beforeunload", holdPage)
    return () => window.removeEventListener("beforeunload", holdPage)
  }, [isSaving])
  return (
    <>
      <MediaLinkDialog />
      <EmbedObjectPicker />
      {isSaving && (
        <p
          role="status"
          // The message has a delay, since small files are imported sooner.
          className="floating fixed bottom-6 left-1/2 flex -translate-x-1/2 animate-[fade-in_200ms_250ms_backwards] items-center gap-2 px-3.5 py-2 max-md:bottom-24"
        >
          <LoaderCircle aria-hidden className="animate-spin text-muted-foreground" />
          {translate("mediaDialogs.savingFile")}
        </p>
      )}
      <AlertDialog
        open={error !== null}
        onOpenChange={open => !open && mediaInsertStore.setState({ error: null })}
        title={translate("mediaDialogs.fileWasNotInserted")}
        description={error && issueText(error)}
      >
        <AlertDialogCancel>{translate("common.close")}</AlertDialogCancel>
      </AlertDialog>
    </>
  )
}
