/*
 * Shows a card beside a link to a note, either as a small bar for a link whose note is missing or
 * as a form for the link's text. One store holds the whole state: the two openers fill it with the
 * link's place and anchor, and the component draws from it. Changes go out through `editWikiLink`
 * with the spot that was stored on opening, and the card closes whether or not the edit took
 * effect.
 */
import { Pencil, Unlink } from "lucide-react"
import { type FormEvent, useRef, useState } from "react"
import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { TextField } from "#shared/controls/Field.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { attributeSelector, readAttribute } from "#shared/lib/domAttributes.ts"
import { isInside } from "#shared/lib/overlays.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { editWikiLink } from "./editLinks.ts"
import { type CardMode, LinkCardShell, useHoverCard } from "./LinkCard.tsx"
import {
  type CardAnchor,
  cardAnchorOf,
  type LinkSpot,
  type WikiEditAtCaret,
  wikiLinkSpotFromElement,
} from "./linkSpots.ts"

interface WikiEdit extends CardAnchor {
  readonly open: boolean
  readonly mode: CardMode
  /** The id of the linked note. */
  readonly target: string
  /** The text that the link shows instead of the note's title. */
  readonly label: string
  /**
   * Null only until a first link is opened, since both openers supply a spot.
   */
  readonly spot: LinkSpot | null
}

export const wikiEditStore = createStateStore<WikiEdit>({
  open: false,
  mode: "card",
  target: "",
  label: "",
  spot: null,
  x: 0,
  top: 0,
  y: 0,
})

/**
 * Only `open` changes. The mode, target and spot of the last link stay in the store, so they mean
 * nothing unless `open` is true.
 */
const close = (): void => wikiEditStore.setState({ open: false })

/**
 * Goes straight to the form, for links to existing notes too. The caller has already found the
 * place and the anchor, which `link` carries.
 */
export const editWikiLinkAtCaret = (link: WikiEditAtCaret): void =>
  wikiEditStore.setState({ ...link, open: true, mode: "edit" })

/** Opens the card. False if the element isn't a link that can be edited. */
export const openWikiEditCard = (element: Element, mode: CardMode): boolean => {
  const place = wikiLinkSpotFromElement(element)
  // Nothing has been stored at this point, so a card that is open for another link stays as it is.
  if (!place) return false
  // Measured once on opening, in window coordinates: `x` is the left edge, `y` the bottom of the
  // link.
  const anchor = cardAnchorOf(element.getBoundingClientRect())
  wikiEditStore.setState({ ...place, ...anchor, open: true, mode })
  return true
}

/**
 * The result of the edit isn't used: if the link at the spot has another target by now, the block
 * stays unchanged and the card still closes.
 */
const unlink = (spot: LinkSpot | null): void => {
  if (spot) editWikiLink(spot, "unlink")
  close()
}

/**
 * A blank text stands for "show the note's title", so blank is a valid value as long as there is a
 * note to take the title from.
 */
const WikiEditForm = ({ target, label, spot }: WikiEdit) => {
  // Also finds a note in the trash, whose title is still known. Undefined means that no object has
  // this id.
  const object = useOutlineStore(({ objects }) => objects.get(target))
  const field = useRef<HTMLInputElement>(null)
  const [text, setText] = useState(label)
  const [isRefused, setRefused] = useState(false)
  const isBlank = !text.trim()
  const save = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    // With neither a text nor a title the link would have nothing to show. The form stays open
    // with the error until the next change of the text.
    if (isBlank && !object) return setRefused(true)
    // Spaces alone count as blank and become "", but spaces around a real text are kept.
    const next = isBlank ? "" : text
    // An unchanged text makes no edit. With the label "Plan", typing two spaces gives "", which
    // differs and removes the label; with no label, the same input gives "" again and the form
    // just closes.
    if (spot && next !== label) editWikiLink(spot, { label: next })
    close()
  }
  return (
    <form data-wiki-edit-form="" className="grid w-80 max-w-full gap-3 p-3.5" onSubmit={save}>
      <TextField
        ref={field}
        autoFocus
        label={translate("linkHover.text")}
        value={text}
        placeholder={object?.title}
        error={isRefused && translate("linkHover.emptyText")}
        onChange={event => {
          setText(event.target.value)
          setRefused(false)
        }}
      />
      {isBlank && object ? (
        <p data-wiki-follow="" className="text-xs text-muted-foreground">
          {translate("wikiEdit.followHint", { title: object.title })}
        </p>
      ) : (
        <div className="flex min-w-0 items-center gap-1.5 text-xs text-muted-foreground">
          <span className="flex-none">{translate("wikiEdit.linksTo")}</span>
          {object && (
            <ObjectIcon
              object={object}
              className={classNames("size-3.5", classIconColor(object.objectClassId))}
            />
          )}
          <span
            className={classNames(
              "min-w-0 truncate",
              !(object && isLive(object)) && "line-through",
            )}
          >
            {object?.title ?? translate("wikiEdit.targetMissing")}
          </span>
          {object && (
            <Button
              look="quiet"
              size="sm"
              className="ms-auto"
              onClick={() => {
                // The blank text replaces this row, button included, with the hint. The focus
                // moves to the field so that it isn't lost with the button. Nothing is written to
                // the block before the form is submitted.
                setText("")
                field.current?.focus()
              }}
            >
              {translate("wikiEdit.followTitle")}
            </Button>
          )}
        </div>
      )}
      <div className="flex gap-2">
        <Button look="quiet" className="me-auto" onClick={() => unlink(spot)}>
          {translate("linkHover.remove")}
        </Button>
        <Button onClick={close}>{translate("linkHover.cancel")}</Button>
        <Button type="submit" look="primary">
          {translate("linkHover.save")}
        </Button>
      </div>
    </form>
  )
}

const MissingTargetBar = ({ target, spot }: WikiEdit) => {
  // On hover the card opens only for lost notes, so an id that is still known belongs to a note
  // that isn't live, and one without an object is reported as missing.
  const isKnown = useOutlineStore(({ objects }) => objects.has(target))
  return (
    <div className="flex items-center gap-0.5 p-1">
      <Unlink aria-hidden className="ms-2 size-4 flex-none text-muted-foreground" />
      <span className="ps-1.5 pe-2">
        {translate(isKnown ? "wikiEdit.targetInTrash" : "wikiEdit.targetMissing")}
      </span>
      <IconButton
        size="sm"
        label={translate("wikiEdit.edit")}
        onClick={() => wikiEditStore.setState({ mode: "edit" })}
      >
        <Pencil />
      </IconButton>
      <IconButton size="sm" label={translate("linkHover.remove")} onClick={() => unlink(spot)}>
        <Unlink />
      </IconButton>
    </div>
  )
}

/**
 * True for a missing id, an unknown id and a note that isn't live. It reads the store directly
 * because it runs in a callback, where hooks can't be used.
 */
const isLost = (id: string | null): boolean => {
  const object = id === null ? undefined : outlineStore.getState().objects.get(id)
  return !(object && isLive(object))
}

/** The card for links to notes: beside links whose note is missing, and for changing a link's text. */
export const WikiEditCard = () => {
  useLanguage()
  const link = useStateStore(wikiEditStore, state => state)
  const card = useHoverCard({
    selector: attributeSelector("wikiLink"),
    // Hovering brings up the card only in an outline, outside inert parts, and only if the note is
    // lost. Links to live notes get the form by other ways.
    accepts: element =>
      element.closest(attributeSelector("outline")) !== null &&
      !isInside(element, ["inert"]) &&
      isLost(readAttribute(element, "wikiLink")),
    show: element => openWikiEditCard(element, "card"),
    // Reads the store at the time of the call rather than `link`, which is as old as the last
    // render. `open` decides first, since `mode` keeps its last value after closing.
    mode: () => {
      const { open, mode } = wikiEditStore.getState()
      return open ? mode : "closed"
    },
    close,
  })
  // Has to stay below the hooks, which must run in the same order in each render. Returning null
  // also unmounts the form, so its typed text and error are gone at the next opening.
  if (!link.open) return null
  return (
    <LinkCardShell
      card={card}
      attribute="data-wiki-edit"
      mode={link.mode}
      label={translate("wikiEdit.edit")}
      anchor={link}
      formHeight={180}
      onClose={close}
    >
      {link.mode === "edit" ? <WikiEditForm {...link} /> : <MissingTargetBar {...link} />}
    </LinkCardShell>
  )
}
