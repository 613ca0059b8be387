import { CircleAlert, CloudOff, LoaderCircle, LogIn, TriangleAlert } from "lucide-react"
import type { ReactNode } from "react"
import type { SyncIcon } from "#data/sync/syncStatusView.ts"

/** It turns only when something takes long: whoever writes sees it come and go every second. */
const spinner = <LoaderCircle aria-hidden className="animate-spin [animation-delay:2s]" />

const icons: Readonly<Record<SyncIcon, ReactNode>> = {
  busy: spinner,
  upload: spinner,
  offline: <CloudOff aria-hidden />,
  alert: <TriangleAlert aria-hidden />,
  login: <LogIn aria-hidden />,
  error: <CircleAlert aria-hidden />,
  // All is well, which is not worth a picture.
  synced: (
    <span aria-hidden className="grid size-4 flex-none place-items-center">
      <span className="size-1.5 rounded-full bg-health-good" />
    </span>
  ),
}

export const SyncStatusIcon = ({ icon }: { readonly icon: SyncIcon }) => icons[icon]
