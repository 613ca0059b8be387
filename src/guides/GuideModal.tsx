/*
 * Shows the modal of the guide held in guideModalStore, as a small dialog or a large welcome page
 * depending on the size in its texts. The store alone decides whether it is open: the buttons and
 * Escape call the accept or dismiss functions of guideEntry.ts, and nothing is kept in local
 * state. Title, body and button labels pass through fillNickname before they are drawn.
 */
import { type ComponentProps, useRef } from "react"
import type { GuideModalTexts } from "#exchange/parseGuides.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Dialog, DialogContent, DialogTitle } from "#shared/controls/Dialog.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { acceptGuideModal, dismissGuideModal } from "./guideEntry.ts"
import { fillNickname, guideModalStore, guidesStore } from "./guidesStore.ts"

const keepOpen = (event: Event) => event.preventDefault()

const OpenModal = ({ id, modal }: { readonly id: string; readonly modal: GuideModalTexts }) => {
  const nickname = useStateStore(guidesStore, state => state.nickname)
  const start = useRef<HTMLButtonElement>(null)
  const isLarge = modal.size === "large"
  const title = fillNickname(modal.title, nickname)
  const body = fillNickname(modal.body, nickname)
  // Without a text for skipping, this is a falsy value that React draws as nothing, so accept
  // stands alone. Escape still dismisses the guide then.
  const skip = modal.skip && (
    <Button
      look={isLarge ? "quiet" : "secondary"}
      size={isLarge ? "lg" : "md"}
      data-guide-skip=""
      className={classNames(isLarge && "min-w-28 text-muted-foreground")}
      onClick={dismissGuideModal}
    >
      {fillNickname(modal.skip, nickname)}
    </Button>
  )
  const accept = (
    <Button
      ref={start}
      look="primary"
      size={isLarge ? "lg" : "md"}
      data-guide-cta=""
      className={classNames(isLarge && "min-w-40")}
      onClick={acceptGuideModal}
    >
      {fillNickname(modal.cta, nickname)}
    </Button>
  )
  // Both layouts spread these first, so that they close and take focus in the same way.
  const shared: ComponentProps<typeof DialogContent> = {
    // A press beside the dialog may be meant for the page, so only a button or Escape closes it.
    onInteractOutside: keepOpen,
    // Skip comes before accept in the markup, so focus is set by hand. Enter then accepts the
    // guide as soon as it opens.
    onOpenAutoFocus: event => {
      event.preventDefault()
      start.current?.focus()
    },
  }
  if (!isLarge) {
    return (
      <DialogContent
        {...shared}
        data-guide-modal={id}
        width="sm"
        title={title}
        actions={
          <>
            {skip}
            {accept}
          </>
        }
      >
        <p className="whitespace-pre-line text-muted-foreground">{body}</p>
      </DialogContent>
    )
  }
  // The large layout draws its own DialogTitle instead of passing `title` and `actions`. Its
  // buttons are stacked in reverse on narrow screens, which puts accept on top, and stand side by
  // side with skip first on wider ones.
  return (
    <DialogContent
      {...shared}
      data-guide-modal={id}
      plain
      className="max-h-[min(85%,640px)] max-w-[min(75vw,680px)]! md:max-h-[min(75%,720px)]"
    >
      <div className="flex min-h-0 flex-col items-center gap-5 overflow-y-auto px-6 py-10 text-center md:py-16">
        <img src="/app/logo.png" alt="" className="size-16 dark:invert" />
        <DialogTitle className="text-heading font-semibold text-balance md:text-title md:tracking-tight">
          {title}
        </DialogTitle>
        <p className="max-w-[36rem] text-outline text-balance whitespace-pre-line text-muted-foreground">
          {body}
        </p>
        <div className="mt-3 flex flex-col-reverse items-center gap-2 sm:flex-row">
          {skip}
          {accept}
        </div>
      </div>
    </DialogContent>
  )
}

/**
 * A guide without modal texts leaves the dialog closed. Only closing is handled here, because
 * opening comes from the store.
 */
export const GuideModal = () => {
  const guide = useStateStore(guideModalStore, state => state.guide)
  const modal = guide?.entry.modal
  return (
    <Dialog open={modal !== undefined} onOpenChange={isOpen => !isOpen && dismissGuideModal()}>
      {guide && modal && <OpenModal id={guide.id} modal={modal} />}
    </Dialog>
  )
}
