import { useState } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { type DisplayTone, displayTone } from "#data/sync/syncStatusView.ts"
import { translate } from "#model/i18n/translate.ts"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { SyncStatusIcon } from "./SyncStatusIcon.tsx"
import { useCurrentSyncView } from "./syncView.ts"

const SyncStatusPanel = lazyComponentKeepLoaded(
  async () => (await import("./SyncStatusPanel.tsx")).SyncStatusPanel,
)

const toneClass: Readonly<Record<DisplayTone["tone"], string>> = {
  ok: "text-health-good",
  busy: "text-info",
  idle: "text-muted-foreground",
  warn: "text-warning",
  danger: "text-danger",
}

export const SyncStatusButton = () => {
  const [isOpen, setOpen] = useState(false)
  const current = useCurrentSyncView()
  const { display, view, sync } = current
  const { tone, label: hasLabel, percent } = displayTone(display)
  const text =
    display.kind === "offline" && display.count > 0
      ? translate("syncStatus.offlinePending", { count: display.count })
      : view.title
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      {/* Always there, for the button would lose the focus when its label comes or goes. */}
      <HintTooltip label={hasLabel ? "" : text}>
        <PopoverTrigger
          data-sync-status={display.kind}
          aria-label={hasLabel ? undefined : text}
          className={classNames(
            "relative inline-flex h-7.5 min-w-7.5 flex-none items-center justify-center gap-1.5 rounded-md text-xs font-medium whitespace-nowrap transition-colors hover:bg-accent aria-expanded:bg-accent touch:h-11 touch:min-w-11",
            (hasLabel || percent !== undefined) && "px-2",
            toneClass[tone],
          )}
        >
          <SyncStatusIcon icon={view.icon} />
          {hasLabel && <span className="truncate max-md:max-w-24">{text}</span>}
          {percent !== undefined && <span className="tabular-nums">{percent}%</span>}
          {sync.rejected > 0 && (
            <span className="absolute end-1.5 top-1.5 size-1.5 rounded-full bg-danger touch:end-3 touch:top-3" />
          )}
        </PopoverTrigger>
      </HintTooltip>
      <PopoverContent label={view.title} align="end" className="w-80">
        <SyncStatusPanel {...current} close={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  )
}
