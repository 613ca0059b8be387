/*
 * Draws a toolbar button and the popover it opens, which is placed above the button and lines up
 * with its end. The caller owns the open state and must apply onOpenChange, or the popover won't
 * open or close. A badge of 0 draws nothing; above that, its number comes from the data-count
 * attribute through CSS.
 */
import type { LucideIcon } from "lucide-react"
import type { ReactNode } from "react"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"

interface GraphToolbarPopoverProps {
  /** The section that may be in full screen. The popover must be drawn inside it. */
  readonly host: HTMLElement | null
  readonly label: string
  readonly icon: LucideIcon
  /** How many settings differ from the defaults. */
  readonly badge?: number
  readonly open: boolean
  readonly onOpenChange: (open: boolean) => void
  /**
   * Runs as the popover hands the focus back; preventing the event lets the caller focus something
   * else.
   */
  readonly onCloseAutoFocus?: (event: Event) => void
  readonly className?: string
  readonly children: ReactNode
}

export const GraphToolbarPopover = ({
  host,
  label,
  icon: Icon,
  badge = 0,
  open,
  onOpenChange,
  onCloseAutoFocus,
  className,
  children,
}: GraphToolbarPopoverProps) => (
  <Popover open={open} onOpenChange={onOpenChange}>
    <PopoverTrigger asChild>
      <IconButton label={label} className="relative">
        <Icon aria-hidden />
        {badge > 0 && (
          <span
            data-count={badge}
            className="absolute -end-0.5 -top-0.5 min-w-3.5 rounded-full bg-muted px-0.5 text-[10px] leading-3.5 font-medium text-muted-foreground tabular-nums inset-ring inset-ring-border before:content-[attr(data-count)] touch:end-1 touch:top-1"
          />
        )}
      </IconButton>
    </PopoverTrigger>
    <PopoverContent
      label={label}
      container={host}
      side="top"
      align="end"
      sideOffset={8}
      className={className}
      onCloseAutoFocus={onCloseAutoFocus}
    >
      {children}
    </PopoverContent>
  </Popover>
)
