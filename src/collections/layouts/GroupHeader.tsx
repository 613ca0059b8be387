import { ChevronRight } from "lucide-react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { triState } from "../lists/rowSelection.ts"
import type { ViewGroup } from "../views/queryCollection.ts"
import { PickBox, type RowPicks } from "./rowPicks.tsx"

interface GroupHeaderProps {
  readonly group: ViewGroup
  readonly isCollapsed: boolean
  readonly onCollapse: (key: string) => void
  readonly pick?: RowPicks | undefined
}

/** A class stands with its icon, whatever else groups are made of. */
export const GroupIcon = ({ preset }: Pick<ViewGroup, "preset">) =>
  preset && "classId" in preset ? (
    <ClassIcon
      classId={preset.classId}
      className={classNames("size-3.5 flex-none", classIconColor(preset.classId))}
    />
  ) : null

export const GroupHeader = ({ group, isCollapsed, onCollapse, pick }: GroupHeaderProps) => {
  const { key, label, objects, total = objects.length } = group
  useLanguage()
  const ids = [...new Set(objects.map(({ id }) => id))]
  const state = pick ? triState(pick.selected, ids) : false
  return (
    <div className="pick-host flex h-9 items-center gap-1.5">
      {pick && (
        <span className="flex w-4 flex-none">
          {!isCollapsed && ids.length > 0 && (
            <PickBox
              label={translate("batchTrash.selectGroup", { group: label })}
              checked={state}
              onPick={() => pick.set(ids, state !== true, true)}
            />
          )}
        </span>
      )}
      <button
        type="button"
        aria-expanded={!isCollapsed}
        onClick={() => onCollapse(key)}
        className="-ms-1 inline-flex h-7 min-w-0 items-center gap-1.5 rounded-sm px-1 font-medium hover:bg-accent touch:h-9"
      >
        <ChevronRight
          aria-hidden
          className={classNames(
            "size-3.5 flex-none text-muted-foreground transition-transform",
            !isCollapsed && "rotate-90",
          )}
        />
        <GroupIcon preset={group.preset} />
        <span className="truncate">{label}</span>
        <span className="text-xs font-normal text-muted-foreground tabular-nums">
          {formatNumber(total)}
        </span>
      </button>
    </div>
  )
}
