import { type PointerEvent, type ReactNode, useRef, useState } from "react"
import { lazyComponent } from "#core/navigation/dialogs/lazyComponents.tsx"
import { useAssetUrl } from "#data/assets/useAssetUrl.ts"
import { translate } from "#model/i18n/translate.ts"
import { type CoverValue, coverPresets } from "#model/links/iconsAndCovers.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { Button } from "#shared/controls/Button.tsx"
import { LoadingView } from "#shared/controls/Placeholders.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { clamp } from "#shared/lib/clamp.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { startPointerDrag } from "#shared/lib/pointerDrag.ts"
import { schemeBackground, schemeBackgroundClass } from "#shared/objectDisplay/GalleryCover.tsx"
import { writeWhileLive } from "./iconAndCoverWrites.ts"

const CoverPicker = lazyComponent(
  async () => (await import("./CoverPicker.tsx")).default,
  <LoadingView className="" />,
)

interface ObjectCoverProps {
  readonly object: ObjectRecord
  readonly cover: CoverValue
}

const CoverMenu = ({ objectId }: { readonly objectId: string }) => {
  const [isOpen, setOpen] = useState(false)
  const choose = async (chosen: CoverValue | null) => {
    if (await writeWhileLive(objectId, { cover: chosen ?? undefined })) setOpen(false)
  }
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button look="outline" size="sm">
          {translate("iconCover.changeCover")}
        </Button>
      </PopoverTrigger>
      <PopoverContent
        label={translate("iconCover.changeCover")}
        align="end"
        className="w-80 max-w-[calc(100vw-2rem)]"
      >
        <CoverPicker onSelect={cover => void choose(cover)} />
      </PopoverContent>
    </Popover>
  )
}

/**
 * Names the picture that is shown. Changes when the object goes to the trash, where the cover can't
 * be moved any more.
 */
const pictureOf = (object: ObjectRecord, { y: _, ...source }: CoverValue): string =>
  [isLive(object), ...Object.values(source)].join()

/** The cover at the top of a page. The user can move the picture within its frame. */
export const ObjectCover = ({ object, cover }: ObjectCoverProps) => {
  /** The picture's position while the user is moving it, else null. */
  const [draftY, setDraftY] = useState<number | null>(null)
  const [isSaving, setSaving] = useState(false)
  const [failed, setFailed] = useState(false)
  const picture = pictureOf(object, cover)
  const [stored, setStored] = useState({ picture, y: cover.y })
  // The stored cover has changed. That ends the moving, except when it is this component that is
  // saving: if that fails, the position must stay.
  if (stored.picture !== picture || stored.y !== cover.y) {
    setStored({ picture, y: cover.y })
    if (stored.picture !== picture) setFailed(false)
    if (!isSaving) setDraftY(null)
  }
  const image = useRef<HTMLImageElement>(null)
  const asset = useAssetUrl("assetId" in cover ? { assetId: cover.assetId } : null, "image/png")

  const preset = "preset" in cover && coverPresets.find(({ name }) => name === cover.preset)
  const src = "src" in cover ? cover.src : asset.src
  const isMissing = failed || ("assetId" in cover && asset.error)
  const isAdjusting = draftY !== null
  const y = draftY ?? cover.y

  const startDrag = (event: PointerEvent<HTMLElement>) => {
    const isButton = event.target instanceof Element && event.target.closest("button")
    if (!isAdjusting || isSaving || isButton) return
    const { naturalWidth: width = 0, naturalHeight: height = 0 } = image.current ?? {}
    const range = coverRange(event.currentTarget.clientWidth, { width, height })
    startPointerDrag(event, {
      move: (_, _dx, dy) => setDraftY(draggedCoverY(y, dy, range)),
    })
  }
  const savePlace = async () => {
    setSaving(true)
    const isSaved = await writeWhileLive(object.id, { cover: { ...cover, y } })
    if (isSaved) setDraftY(null)
    setSaving(false)
  }

  const buttons = (): ReactNode => {
    if (!isAdjusting) {
      return (
        <>
          {/* A preset is a colour, which has no part to choose. */}
          {!preset && !isMissing && (
            <Button look="outline" size="sm" onClick={() => setDraftY(cover.y)}>
              {translate("iconCover.reposition")}
            </Button>
          )}
          <CoverMenu objectId={object.id} />
        </>
      )
    }
    return (
      <>
        <Button look="outline" size="sm" disabled={isSaving} onClick={() => setDraftY(null)}>
          {translate("iconCover.cancel")}
        </Button>
        <Button look="primary" size="sm" disabled={isSaving} onClick={() => void savePlace()}>
          {translate("iconCover.savePosition")}
        </Button>
      </>
    )
  }

  return (
    <div
      data-object-cover=""
      data-adjusting={isAdjusting ? "" : undefined}
      className={classNames("cover-band", preset && schemeBackgroundClass)}
      style={preset ? schemeBackground(preset.light, preset.dark) : undefined}
      onPointerDown={startDrag}
    >
      {!preset && src && !isMissing && (
        <img
          ref={image}
          src={src}
          alt=""
          draggable={false}
          className="size-full object-cover"
          style={{ objectPosition: `50% ${y}%` }}
          onError={() => setFailed(true)}
        />
      )}
      {!preset && isMissing && (
        <p role="status" className="cover-message text-muted-foreground">
          {translate("mediaBlock.imageUnavailableMissingFileOrInvalidUrl")}
        </p>
      )}
      {isAdjusting && (
        <p className="cover-message">
          <span className="rounded-md bg-foreground/70 px-2.5 py-1 text-xs text-background">
            {translate("iconCover.dragHint")}
          </span>
        </p>
      )}
      {isLive(object) && (
        <div
          className={classNames(
            "absolute end-3 bottom-3 flex gap-1.5 transition-opacity",
            isAdjusting ? "rounded-lg bg-background p-1" : "cover-actions",
          )}
        >
          {buttons()}
        </div>
      )}
    </div>
  )
}

// Moving the picture of a cover. Positions are in percent of the possible distance

const coverHeight = 200

interface ImageSize {
  readonly width: number
  readonly height: number
}

/** How far the picture can be moved within the band, in pixels; 1 if it can't be moved. */
export const coverRange = (bandWidth: number, image: ImageSize | null): number => {
  if (!image?.width || !image.height) return coverHeight
  const scale = Math.max(bandWidth / image.width, coverHeight / image.height)
  return Math.max(1, image.height * scale - coverHeight)
}

/** The picture follows the pointer: dragging it down shows a higher part of it. */
export const draggedCoverY = (startY: number, distance: number, range: number): number =>
  clamp(startY - (distance / range) * 100, 0, 100)
