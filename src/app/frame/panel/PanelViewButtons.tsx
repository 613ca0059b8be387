/*
 * Draws one button for each available view, in a row or a column. The hooks supply the list and
 * the current view, and a click passes the choice to the panel store, whose change then moves the
 * pressed state. The notes button also carries a badge with the number of open tabs.
 */
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { panelStore, selectPanelView } from "#core/navigation/tabs/panel.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { usePanelView, usePanelViews } from "./panelTools.ts"

interface PanelViewButtonsProps {
  readonly vertical?: boolean
  /** The view that is showing has its name beside its icon. */
  readonly withLabels?: boolean
}

/**
 * Without props it gives a row of icons with no names beside them.
 */
export const PanelViewButtons = ({
  vertical = false,
  withLabels = false,
}: PanelViewButtonsProps) => {
  const views = usePanelViews()
  const current = usePanelView()
  // Counts tabs and not distinct notes, so two tabs with the same note would add 2.
  const noteCount = useStateStore(panelStore, ({ tabs }) => tabs.length)
  return (
    <div className={classNames("flex items-center gap-1", vertical && "flex-col")}>
      {views.map(({ view, label, icon: Icon, shortcut }) => {
        // At most one button matches, so with `withLabels` a single button widens to hold its
        // name; the others keep the icon alone.
        const isCurrent = view === current
        const name = translate(label)
        return (
          <IconButton
            key={view}
            label={name}
            keys={shortcut && shortcutHint(shortcut)}
            side={vertical ? "left" : "bottom"}
            pressed={isCurrent}
            onClick={() => selectPanelView(view, current)}
            className={classNames(
              "relative",
              withLabels && isCurrent && "w-auto! grid-flow-col gap-2 px-3 whitespace-nowrap",
            )}
          >
            <Icon aria-hidden />
            {withLabels && isCurrent && <span className="font-medium">{name}</span>}
            {view === "notes" && noteCount > 0 && (
              <span
                data-count={formatNumber(noteCount)}
                className="absolute -end-0.5 -top-0.5 min-w-3.5 rounded-full bg-muted px-0.5 text-[10px] leading-3.5 font-medium text-muted-foreground tabular-nums inset-ring inset-ring-border before:content-[attr(data-count)]"
              />
            )}
          </IconButton>
        )
      })}
    </div>
  )
}
