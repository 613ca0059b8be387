/*
 * Shows a card beside a link with its address and buttons to open, copy, edit or remove it, and
 * turns that card into a form for editing. One store holds the state for the whole app, so there
 * is one card at a time. Resting the pointer on a link fills the store through show, while
 * editLinkAtCaret fills it from outside and goes straight to the form. The component draws
 * whichever mode the store names. Changes to the text go through editLinkRun, which needs a spot,
 * and closing merely sets a flag.
 */
import { Copy, ExternalLink, FolderOpen, Pencil, Unlink } from "lucide-react"
import { type FormEvent, useState } from "react"
import { copyText } from "#core/navigation/links/linkSharing.ts"
import {
  canRevealFiles,
  copyFilePath,
  openLink,
  openLocalFile,
} from "#core/navigation/links/textLinks.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { isFileLink, isOpenableHref, linkDisplayText } from "#model/links/fileLinks.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { TextField } from "#shared/controls/Field.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { editLinkRun, readTypedAddress } from "./editLinks.ts"
import { type CardMode, LinkCardShell, useHoverCard } from "./LinkCard.tsx"
import {
  type CardAnchor,
  cardAnchorOf,
  type LinkCardAtCaret,
  type LinkSpot,
  linkSpotFromElement,
} from "./linkSpots.ts"

/**
 * The anchor is part of the state, so the card stays where the link was when it opened.
 */
interface LinkCard extends CardAnchor {
  readonly open: boolean
  readonly mode: CardMode
  readonly href: string
  readonly text: string
  /** Null if the link can't be edited. */
  readonly spot: LinkSpot | null
}

/**
 * Kept outside React, so that editLinkAtCaret can open the form from a key or a command, and the
 * mode can be read between renders.
 */
const linkCardStore = createStateStore<LinkCard>({
  open: false,
  mode: "card",
  href: "",
  text: "",
  spot: null,
  x: 0,
  top: 0,
  y: 0,
})

const close = (): void => linkCardStore.setState({ open: false })

export const editLinkAtCaret = (link: LinkCardAtCaret): void =>
  linkCardStore.setState({ ...link, open: true, mode: "edit" })

/** The panel that contains the link, if any. Its links open there. */
let side: Element | null = null

/**
 * Returns true in each case, since accepts has already turned away links without a usable address.
 * The hook then remembers the link as the one shown.
 */
const show = (element: Element): boolean => {
  const href = element.getAttribute("href") ?? ""
  // Looked up now, as the element isn't kept and the bar knows just the address when its button is
  // pressed.
  side = element.closest(attributeSelector("rightPanel"))
  linkCardStore.setState({
    open: true,
    mode: "card",
    href,
    ...linkSpotFromElement(element),
    ...cardAnchorOf(element.getBoundingClientRect()),
  })
  return true
}

/**
 * The fields start from the link and then live on their own. The written text and href stay as
 * they were, for comparison on saving.
 */
const LinkEditForm = ({ href, text: written, spot }: LinkCard) => {
  const [text, setText] = useState(written)
  const [address, setAddress] = useState(() => linkDisplayText(href))
  const [error, setError] = useState<MessageKey | null>(null)
  // Checks first, then changes the text, then closes. With an error the form stays open and
  // nothing is changed.
  const save = (event: FormEvent) => {
    event.preventDefault()
    const typed = readTypedAddress(address, href)
    // An empty text is reported before a bad address. Trimming serves this check alone: spaces
    // around a text are saved as typed.
    const problem = text.trim() ? typed.error : "linkHover.emptyText"
    if (problem) return setError(problem)
    // Saving without a change closes the form and leaves the text alone, so no needless edit is
    // made.
    if (spot && (text !== written || typed.href !== href)) {
      // An emptied address becomes null, which takes the link away just as the remove button does.
      editLinkRun(spot, text, typed.href || null)
    }
    close()
  }
  // Makes the handler for either field. Typing in one clears the error of the other too, as both
  // share one state.
  const change = (set: (value: string) => void) => (event: { target: { value: string } }) => {
    set(event.target.value)
    setError(null)
  }
  // Sorts the single error to its field: an empty text belongs to the first, any other problem to
  // the address.
  const isAboutText = error === "linkHover.emptyText"
  return (
    <form data-link-edit="" className="grid w-80 max-w-full gap-3 p-3.5" onSubmit={save}>
      <TextField
        autoFocus
        label={translate("linkHover.text")}
        value={text}
        error={isAboutText && translate(error)}
        onChange={change(setText)}
      />
      <TextField
        label={translate("linkHover.url")}
        value={address}
        inputMode="url"
        spellCheck={false}
        hint={translate("formatToolbar.clearTheUrlToRemoveTheLink")}
        error={error && !isAboutText && translate(error)}
        onChange={change(setAddress)}
      />
      <div className="flex justify-end gap-2">
        <Button onClick={close}>{translate("linkHover.cancel")}</Button>
        <Button type="submit" look="primary">
          {translate("linkHover.save")}
        </Button>
      </div>
    </form>
  )
}

/**
 * The buttons depend on the link: showing it in its folder needs a file and a platform that can do
 * so, and editing and removing need a spot.
 */
const LinkCardBar = ({ href, text, spot }: LinkCard) => {
  const isFile = isFileLink(href)
  const remove = () => {
    if (spot) editLinkRun(spot, text, null)
    close()
  }
  return (
    <div className="flex items-center gap-0.5 p-1">
      <span data-link-hover-url="" className="min-w-0 truncate ps-2 pe-1.5 text-muted-foreground">
        {linkDisplayText(href)}
      </span>
      <IconButton
        size="sm"
        label={translate("linkHover.open")}
        onClick={event => {
          // The event goes along with the panel, so that openLink can take both into account when
          // it picks where to open.
          openLink(href, side, event)
          close()
        }}
      >
        <ExternalLink />
      </IconButton>
      {isFile && canRevealFiles() && (
        <IconButton
          size="sm"
          label={translate("fileLinks.reveal")}
          onClick={() => {
            // Not awaited: the card closes at once and doesn't wait for the system.
            void openLocalFile(href, "reveal")
            close()
          }}
        >
          <FolderOpen />
        </IconButton>
      )}
      <IconButton
        size="sm"
        label={translate(isFile ? "fileLinks.copyPath" : "linkHover.copy")}
        onClick={() => {
          // A file gives its path and any other link its address. Copying runs on after the card
          // has closed.
          void (isFile ? copyFilePath(href) : copyText(href, translate("linkHover.copied")))
          close()
        }}
      >
        <Copy />
      </IconButton>
      {spot && (
        <>
          <IconButton
            size="sm"
            label={translate("linkHover.edit")}
            onClick={() => linkCardStore.setState({ mode: "edit" })}
          >
            <Pencil />
          </IconButton>
          <IconButton size="sm" label={translate("linkHover.remove")} onClick={remove}>
            <Unlink />
          </IconButton>
        </>
      )}
    </div>
  )
}

/** The card beside links to the web and to files. */
export const LinkHoverCard = () => {
  useLanguage()
  const link = useStateStore(linkCardStore, state => state)
  const card = useHoverCard({
    selector: `a${attributeSelector("externalLink")}`,
    // An inert part of the page, such as one behind a dialog, gets no card, nor does an address
    // that can't be opened.
    accepts: element =>
      !isInside(element, ["inert"]) && isOpenableHref(element.getAttribute("href")),
    show,
    // Reads the store and not the rendered state, because the timers of the hook may ask between a
    // change and the next render.
    mode: () => {
      const { open, mode } = linkCardStore.getState()
      return open ? mode : "closed"
    },
    close,
  })
  // Must come after the hooks, which React needs in the same order at each render. The listeners
  // also have to run while no card is open, or none would ever appear.
  if (!link.open) return null
  return (
    <LinkCardShell
      card={card}
      attribute="data-link-hover"
      mode={link.mode}
      label={linkDisplayText(link.href)}
      anchor={link}
      formHeight={236}
      onClose={close}
    >
      {link.mode === "edit" ? <LinkEditForm {...link} /> : <LinkCardBar {...link} />}
    </LinkCardShell>
  )
}
