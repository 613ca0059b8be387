/*
 * Changes the panel's share of the width by pointer or keyboard. Both ways measure the current
 * split, pass the wanted width through `dragPanelRatio` and store the ratio it returns. The
 * component's own state exists only during a drag, for the middle line and the hint.
 */
import { type PointerEvent, useState } from "react"
import { panelStore, setPanelRatio, togglePanelEvenSplit } from "#core/navigation/tabs/panel.ts"
import { dragPanelRatio, measurePanelSplit } from "#core/navigation/tabs/panelWidth.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { startPointerDrag } from "#shared/lib/pointerDrag.ts"

interface Drag {
  /** The position at which both sides are equally wide. */
  readonly middle: number
  /**
   * Whether the last move landed on the even split; the dashed line then gives way to the hint.
   */
  readonly snapped: boolean
  readonly pointerY: number
}

/**
 * The change in panel width for one press of an arrow key.
 */
const keyStep = 32

export const PanelResizeHandle = () => {
  const ratio = useStateStore(panelStore, state => state.ratio)
  const [drag, setDrag] = useState<Drag | null>(null)

  const start = (event: PointerEvent) => {
    const split = measurePanelSplit()
    // Without a measured split there is nothing to calculate from, so no drag begins.
    if (!split) return
    const { width, total, middle } = split
    const page = document.documentElement
    // A plain variable, because the callbacks below belong to the render in which the drag began
    // and would keep seeing that render's `drag`. Each move needs the result of the one before.
    let snapped = false
    startPointerDrag(event, {
      begin: () => {
        page.setAttribute("data-resizing-columns", "")
        setDrag({ middle, snapped, pointerY: event.clientY })
      },
      move: ({ clientY }, dx) => {
        // The panel lies to the right of the handle, so moving left widens it: a starting width of
        // 400 and a `dx` of -50 ask for 450. `width` stays as measured at the start, so `dx` has
        // to be the whole distance since then.
        const next = dragPanelRatio(width - dx, total, snapped)
        snapped = next.snapped
        setPanelRatio(next.ratio)
        setDrag({ middle, snapped, pointerY: clientY })
      },
      end: () => {
        // Undoes what `begin` set on the document element, which outlives this component.
        page.removeAttribute("data-resizing-columns")
        setDrag(null)
      },
    })
  }

  const resizeBy = (change: number) => {
    const split = measurePanelSplit()
    // A key press has no earlier snap to carry over, hence `false`.
    if (split) setPanelRatio(dragPanelRatio(split.width + change, split.total, false).ratio)
  }

  return (
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={translate("rightPanel.dragToResizePanel")}
      aria-valuenow={Math.round(ratio * 100)}
      tabIndex={0}
      onPointerDown={start}
      onDoubleClick={togglePanelEvenSplit}
      onKeyDown={event => {
        // Left widens and right narrows, so a width of 400 becomes 432 or 368 before
        // `dragPanelRatio` has its say. Other keys give undefined and keep their default action.
        const direction = { ArrowLeft: 1, ArrowRight: -1 }[event.key]
        if (direction) {
          event.preventDefault()
          resizeBy(direction * keyStep)
        } else if (event.key === "Enter") togglePanelEvenSplit()
      }}
      className="group/handle relative z-10 w-2 flex-none cursor-col-resize touch-none outline-none max-md:hidden"
    >
      <span
        className={classNames(
          "absolute inset-y-5 left-1/2 -translate-x-1/2 rounded-full transition-colors",
          drag?.snapped ? "w-1 bg-indicator" : "w-0.5",
          drag
            ? "bg-indicator"
            : "group-hover/handle:bg-ring/70 group-focus-visible/handle:bg-ring",
        )}
      />
      {drag && !drag.snapped && (
        <span
          className="pointer-events-none fixed inset-y-5 z-30 border-l border-dashed border-indicator/50"
          style={{ left: drag.middle }}
        />
      )}
      {drag?.snapped && (
        <span
          className="floating pointer-events-none fixed -translate-x-1/2 -translate-y-full px-2.5 py-1 text-xs whitespace-nowrap"
          style={{ left: drag.middle, top: drag.pointerY - 40 }}
        >
          {translate("rightPanel.evenColumnsHint")}
        </span>
      )}
    </div>
  )
}
