/*
 * Shows a bell, with a dot while any notice is unread, and opens the list in a popover. Opening
 * marks the notices as read in the store, so the ids that were unread are kept here first and
 * passed to the list, which can still tell new notices from old ones.
 */
import { Bell } from "lucide-react"
import { useState } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { markNoticesRead, noticeStore } from "#data/sync/notices.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"

/**
 * Loaded through a dynamic import, so the code of the list can stay out of the first bundle. A
 * static import of it here would undo that.
 */
const NoticeList = lazyComponentKeepLoaded(
  async () => (await import("./NoticeList.tsx")).NoticeList,
)

export const NoticesButton = () => {
  const items = useStateStore(noticeStore, state => state.items)
  const [isOpen, setOpen] = useState(false)
  /** The notices that were unread when the list was opened. They stay marked until it closes. */
  const [fresh, setFresh] = useState<ReadonlySet<string>>(new Set())
  const toggle = (open: boolean) => {
    if (open) {
      // With notices a, b and c, of which b is read, the set holds a and c. It is replaced at the
      // next opening.
      setFresh(new Set(items.filter(({ read }) => !read).map(({ id }) => id)))
      markNoticesRead()
    }
    setOpen(open)
  }
  const title = translate("notices.title")
  return (
    <Popover open={isOpen} onOpenChange={toggle}>
      <PopoverTrigger asChild>
        <IconButton label={title} className="relative">
          <Bell aria-hidden />
          {items.some(({ read }) => !read) && (
            <span
              data-notices-unread=""
              className="absolute end-1.5 top-1.5 size-1.5 rounded-full bg-indicator touch:end-3 touch:top-3"
            />
          )}
        </IconButton>
      </PopoverTrigger>
      <PopoverContent label={title} align="end" className="w-90 p-1.5!">
        <h2 className="px-2 pt-1.5 pb-1 font-medium">{title}</h2>
        <NoticeList items={items} fresh={fresh} close={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  )
}
