import { Flag, Info, Lightbulb, List, type LucideIcon, TriangleAlert } from "lucide-react"
import type { CalloutType } from "#model/kinds/calloutsAndTabs.ts"

const icons: Readonly<Record<CalloutType, LucideIcon>> = {
  note: Info,
  tip: Lightbulb,
  important: Flag,
  warning: TriangleAlert,
  example: List,
}

interface CalloutIconProps {
  readonly type: CalloutType
  /** An emoji that the user chose in its place. */
  readonly icon: unknown
}

/** At the top left of the text box of a callout. */
export const CalloutIcon = ({ type, icon }: CalloutIconProps) => {
  const Icon = icons[type]
  return (
    <span aria-hidden data-callout-icon={type} className="callout-icon">
      {typeof icon === "string" && icon ? icon : <Icon />}
    </span>
  )
}
