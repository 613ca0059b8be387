/*
 * Shows a banner with buttons to restore an object or delete it for good, as long as the object is
 * in the trash. It follows the store, so it appears and goes away with the object's state. If the
 * object is trashed while its page is open, the banner scrolls into view.
 */
import { Trash2 } from "lucide-react"
import { useEffect, useRef, useState } from "react"
import { navigateToHref } from "#core/navigation/routes/router.ts"
import { restoreUndoably } from "#data/undo/trash.ts"
import { translate } from "#model/i18n/translate.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { noteBannerClass } from "#shared/controls/InlineAlert.tsx"
import { DeleteForeverConfirm } from "./ConfirmTrash.tsx"

interface TrashBannerProps {
  readonly objectId: string
  /**
   * Whether to go to the trash page after the object was deleted for good. If false, the user
   * stays on the current page.
   */
  readonly main?: boolean
}

/** The banner on the page of an object that is in the trash. */
export const TrashBanner = ({ objectId, main = true }: TrashBannerProps) => {
  // An object that isn't in the store counts as not trashed, so no banner shows for it.
  const isTrashed = useOutlineStore(({ objects }) => {
    const object = objects.get(objectId)
    return object !== undefined && !isLive(object)
  })
  const [isAsking, setAsking] = useState(false)
  const banner = useRef<HTMLDivElement>(null)
  // Starts with the current state, so opening the page of an object that is already in the trash
  // doesn't scroll.
  const wasTrashed = useRef(isTrashed)
  useEffect(() => {
    // The user may have deleted the note from further down the page, which then first scrolls so that
    // the text stays where it was.
    const show = () => banner.current?.scrollIntoView({ block: "nearest" })
    // The second frame comes after the first one was drawn, so this scrolls after the adjustment
    // described above.
    if (isTrashed && !wasTrashed.current) requestAnimationFrame(() => requestAnimationFrame(show))
    wasTrashed.current = isTrashed
  }, [isTrashed])
  // Has to stay below the hooks, since React needs them to run in the same order on each render.
  if (!isTrashed) return null
  return (
    <div ref={banner} role="status" data-trash-banner="" className={noteBannerClass}>
      <Trash2 aria-hidden className="size-4 flex-none text-muted-foreground" />
      <span>{translate("trashBanner.thisObjectIsInTheTrash")}</span>
      <div className="ms-auto flex gap-2">
        <Button size="sm" look="outline" onClick={() => void restoreUndoably([objectId])}>
          {translate("trashBanner.restore")}
        </Button>
        <Button size="sm" look="quiet" className="text-destructive" onClick={() => setAsking(true)}>
          {translate("trashBanner.deletePermanently")}
        </Button>
      </div>
      {isAsking && (
        <DeleteForeverConfirm
          ids={[objectId]}
          onClose={() => setAsking(false)}
          onDone={() => main && navigateToHref("/trash")}
        />
      )}
    </div>
  )
}
