/*
 * Builds the top of an object's page: a band if there is a cover or an article banner, then the
 * icon, title, slots and properties. The object comes from the outline store, and cover, banner
 * and day are derived from it in each render, so a write made by a child returns here as a new
 * object. Whether there is a band decides where the navigation stands and which attributes the
 * header carries. The icon area writes through shared helpers and holds only the open state of its
 * popover.
 */
import { Fragment, type MouseEvent, type ReactNode, useState } from "react"
import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import { useStoredClasses } from "#data/objects/definitionStores.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { articleBanner, bannerDark, bannerLight } from "#model/links/articles.ts"
import { readCover, readIcon } from "#model/links/iconsAndCovers.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { type PageSlotContext, renderPageSlots } from "../page/PageSlots.tsx"
import { PropertyArea } from "../properties/PropertyArea.tsx"
import "./header.css"
import { ImagePlus, SmilePlus } from "lucide-react"
import { EmojiPopover } from "#editor/emoji/EmojiPopover.tsx"
import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Popover, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { schemeBackground, schemeBackgroundClass } from "#shared/objectDisplay/GalleryCover.tsx"
import { randomPresetCover, writeWhileLive } from "./iconAndCoverWrites.ts"
import { ObjectCover } from "./ObjectCover.tsx"
import { ObjectTitle } from "./ObjectTitle.tsx"

interface ObjectHeaderProps {
  /** The pane of the outline below the header. */
  readonly pane: string
  readonly objectId: string
  /** Stands above the header, or below the title when the page has a cover. */
  readonly navigation: ReactNode
}

export const ObjectHeader = ({ pane, objectId, navigation }: ObjectHeaderProps) => {
  // Selects this one entry, so changes to other objects don't render the header again.
  const object = useOutlineStore(({ objects }) => objects.get(objectId))
  // The results of these two hooks aren't used here. Like all hooks they have to run before the
  // early return for an object that isn't in the store.
  useStoredClasses()
  useLanguage()
  if (!object) return null
  const cover = readCover(object)
  const banner = articleBanner(object)
  // Either kind of band counts. An article without a cover of its own therefore also has its
  // navigation below the title, though the icon area still offers to add a cover.
  const hasBand = cover !== undefined || banner !== null
  const day = dailyNoteDay(object) ?? undefined
  // Shared by both slots and the property area, so that they agree on the class, the day and
  // whether the object may be edited.
  const context: PageSlotContext = {
    classId: object.objectClassId,
    day,
    zoom: false,
    readonly: !isLive(object),
  }
  // The key makes React build everything in the fragment anew for another object. An open popover,
  // a failed image or a half-moved cover is thus not carried over to the next page. Navigation
  // above a page without a band stands outside it and is kept.
  return (
    <>
      {!hasBand && navigation}
      <Fragment key={objectId}>
        {cover && <ObjectCover object={object} cover={cover} />}
        {banner && <ArticleBand seed={banner.seed} />}
        <header
          data-object-class={object.objectClassId}
          data-after-calendar={day && !hasBand ? "" : undefined}
          data-on-cover={hasBand ? "" : undefined}
          className="page-head"
        >
          {banner && <ArticleTile {...banner} />}
          <IconArea object={object} hasCover={cover !== undefined} />
          <ObjectTitle
            pane={pane}
            object={object}
            day={day}
            leading={renderPageSlots("titleLeading", context, { object })}
          />
          {hasBand && navigation}
          {renderPageSlots("banners", context, { object })}
          <PropertyArea object={object} context={context} />
        </header>
      </Fragment>
    </>
  )
}

interface IconAreaProps {
  readonly object: ObjectRecord
  readonly hasCover: boolean
}

/**
 * The icon of the page. While the pointer is near, a page without icon or cover offers to add them.
 */
const IconArea = ({ object, hasCover }: IconAreaProps) => {
  const icon = readIcon(object) ?? null
  const [isOpen, setOpen] = useState(false)
  // The hooks above run first, so their order stays the same when the object stops being live
  // while its page is open.
  if (!isLive(object)) {
    return (
      <>
        {icon && <span className="page-icon on-cover">{icon}</span>}
        <div className="head-actions" />
      </>
    )
  }
  // Closes the popover only after a successful write, so that a failed one leaves the choice open.
  const choose = async (icon: string | undefined) => {
    if (await writeWhileLive(object.id, { icon })) setOpen(false)
  }
  const addCover = async ({ currentTarget }: MouseEvent<HTMLElement>) => {
    // Looked up before waiting: once the cover is there, this button is no longer rendered, and a
    // detached button finds no header.
    const head = currentTarget.closest("header")
    // Without a new cover there is nothing to scroll to.
    if (!(await randomPresetCover(object.id))) return
    // The page first scrolls so that the title stays where it was, which leaves a strip of the cover.
    const show = () => head?.previousElementSibling?.scrollIntoView({ block: "nearest" })
    // A callback for the next frame runs before that frame is painted, so the second one waits
    // until a frame with the new layout has had its turn. On a page without an article banner, the
    // element before the header is then the cover.
    requestAnimationFrame(() => requestAnimationFrame(show))
  }
  // Used for the icon or for the button that adds one, never for both at once, so the popover has
  // one trigger.
  const trigger = (children: ReactNode) => <PopoverTrigger asChild>{children}</PopoverTrigger>
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      {icon &&
        trigger(
          <button
            type="button"
            aria-label={translate("iconCover.chooseIcon")}
            className="page-icon on-cover rounded-lg"
          >
            {icon}
          </button>,
        )}
      <div className="head-actions" data-app-hide="">
        {!icon &&
          trigger(
            <Button look="quiet" size="sm">
              <SmilePlus aria-hidden />
              {translate("iconCover.addIcon")}
            </Button>,
          )}
        {!hasCover && (
          <Button look="quiet" size="sm" onClick={event => void addCover(event)}>
            <ImagePlus aria-hidden />
            {translate("iconCover.addCover")}
          </Button>
        )}
      </div>
      <EmojiPopover
        title={translate("iconCover.chooseIcon")}
        remove={icon && translate("iconCover.remove")}
        onSelect={chosen => void choose(chosen)}
      />
    </Popover>
  )
}

// The band of an article, which has a small picture and a tint of its own

const ArticleBand = ({ seed }: { readonly seed: string }) => (
  <div
    aria-hidden
    data-zevrin-band=""
    className={classNames("cover-band", schemeBackgroundClass)}
    style={schemeBackground(bannerLight(seed), bannerDark(seed))}
  />
)

const ArticleTile = ({ src, seed }: { readonly src: string; readonly seed: string }) => {
  // After a loading error the image is left out and the tile shows only its light tint.
  const [failed, setFailed] = useState(false)
  return (
    <div
      aria-hidden
      data-zevrin-tile=""
      className="on-cover relative size-16 overflow-hidden rounded-xl border-3 border-background"
      style={{ background: bannerLight(seed) }}
    >
      {!failed && (
        <img
          src={src}
          alt=""
          draggable={false}
          className="size-full object-contain p-[5px]"
          onError={() => setFailed(true)}
        />
      )}
    </div>
  )
}
