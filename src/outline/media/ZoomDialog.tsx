/*
 * Shows content in a dialog and lets the user zoom and move it with wheel, pointer, double click
 * and buttons. All of them change one state, the view of place and scale, from which the position
 * and size handed to `render` are computed. The view stays null until both the viewport element
 * and the size of the content are known, and is then fitted to the window. The places of held
 * pointers are kept in a ref, since they only matter from one event to the next.
 */
import { Maximize, X, ZoomIn, ZoomOut } from "lucide-react"
import {
  type CSSProperties,
  type MouseEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react"
import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Dialog, DialogClose, DialogContent } from "#shared/controls/Dialog.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import {
  centeredView,
  dragView,
  fitView,
  type Point,
  type Size,
  type ZoomView,
  zoomAbout,
} from "./zoomView.ts"
import "./zoomDialog.css"

/**
 * Zooming out uses 1 / 1.25 = 0.8, so a press on each button cancels out.
 */
const step = 1.25
const padding = 24

interface ZoomDialogProps {
  readonly title: string
  /** Shown beside the title; a hint how to zoom when it is missing. */
  readonly info?: ReactNode
  /** Additional buttons. */
  readonly tools?: ReactNode
  /** The natural size of the content; null while it is unknown. */
  readonly size: Size | null
  /** Whether small content is enlarged to fill the window. */
  readonly upscale?: boolean
  /** Draws the content at the given place and size. */
  readonly render: (style: CSSProperties) => ReactNode
  readonly placeholder?: ReactNode
  readonly onClose: () => void
}

/**
 * A dialog that fills the window with a picture or drawing, which can be zoomed and moved. Open
 * while it is mounted.
 */
export const ZoomDialog = ({
  title,
  info,
  tools,
  size,
  upscale = true,
  render,
  placeholder,
  onClose,
}: ZoomDialogProps) => {
  // State instead of a ref, so that mounting the element renders again and runs the effects that
  // wait for it.
  const [viewport, setViewport] = useState<HTMLDivElement | null>(null)
  const [view, setView] = useState<ZoomView | null>(null)
  // The held pointers by their id, each at its last place in the viewport.
  const pointers = useRef(new Map<number, Point>())
  // Plain numbers for the effect below: a new `size` object with the same numbers doesn't reset
  // the user's view.
  const { w = 0, h = 0 } = size ?? {}

  // This and the next two helpers need the mounted viewport; their callers run only once it
  // exists.
  const room = (): Size => ({ w: viewport!.clientWidth, h: viewport!.clientHeight })
  const fitted = (): ZoomView => fitView(room(), { w, h }, padding, upscale ? 8 : 1)
  // Turns a place in the window into one in the viewport: `clientX` 300 with a left edge at 40
  // gives 260.
  const pointIn = ({ clientX, clientY }: { clientX: number; clientY: number }) => {
    const { left, top } = viewport!.getBoundingClientRect()
    return { x: clientX - left, y: clientY - top }
  }
  // A button has no place to zoom about, so the middle of the viewport is taken.
  const zoomBy = (factor: number) => {
    const { w: width, h: height } = room()
    setView(now => now && zoomAbout(now, factor, width / 2, height / 2))
  }

  const isKnown = viewport !== null && size !== null
  // A layout effect, so that the view is fitted before the browser paints. It runs again when the
  // content's size changes, not when the window's does.
  useLayoutEffect(() => {
    if (isKnown) setView(fitted())
  }, [isKnown, w, h])

  useEffect(() => {
    if (!viewport) return
    const onWheel = (event: WheelEvent) => {
      event.preventDefault()
      // Turning the wheel up gives a negative `deltaY` and enlarges: -100 makes exp(0.15), about
      // 1.16, and +100 undoes it. Browsers report pinching on a trackpad as a wheel event with
      // `ctrlKey`, which gets the greater rate.
      const factor = Math.exp(-event.deltaY * (event.ctrlKey ? 0.01 : 0.0015))
      const { x, y } = pointIn(event)
      // The listener stays the same across renders and would see an old `view`, so it gets the
      // current one from the updater.
      setView(now => now && zoomAbout(now, factor, x, y))
    }
    // Not React's `onWheel`, which can't keep the page from scrolling.
    viewport.addEventListener("wheel", onWheel, { passive: false })
    return () => viewport.removeEventListener("wheel", onWheel)
  }, [viewport])

  const hold = (event: PointerEvent) => {
    if (event.button !== 0 || !view) return
    // With the capture the moves keep coming when the pointer leaves the viewport during a drag.
    viewport!.setPointerCapture(event.pointerId)
    pointers.current.set(event.pointerId, pointIn(event))
  }
  const follow = (event: PointerEvent) => {
    // A mouse that merely hovers was never put into the map, so its moves change nothing.
    if (!pointers.current.has(event.pointerId)) return
    // Setting an existing key keeps its place in a Map, so `from` and `to` list the same pointers
    // in the same order.
    const from = [...pointers.current.values()]
    pointers.current.set(event.pointerId, pointIn(event))
    const to = [...pointers.current.values()]
    setView(now => now && dragView(now, from, to))
  }
  const letGo = ({ pointerId }: PointerEvent) => void pointers.current.delete(pointerId)

  /** Switches between the whole picture and its natural size. */
  const switchSize = (event: MouseEvent) => {
    if (!size || !view) return
    const fit = fitted()
    // A tolerance instead of equality, since repeated zooming leaves rounding errors in the scale.
    const isFitted = Math.abs(view.scale - fit.scale) <= 0.001
    const { x, y } = pointIn(event)
    // Fitted at 0.5, the factor is 2, which leads to scale 1 about the clicked point. From other
    // scales, or if fitting itself gives 1, the view returns to the fitted one.
    setView(isFitted && fit.scale !== 1 ? zoomAbout(view, 1 / view.scale, x, y) : fit)
  }

  return (
    <Dialog open onOpenChange={open => !open && onClose()}>
      <DialogContent
        plain
        title={title}
        data-zoom-dialog=""
        className="zoom-dialog"
        onOpenAutoFocus={event => {
          // Puts the focus on the dialog itself instead of the default target.
          event.preventDefault()
          ;(event.currentTarget as HTMLElement | null)?.focus()
        }}
      >
        <header className="zoom-head">
          <span aria-hidden className="zoom-title">
            {title}
          </span>
          <span data-zoom-info="" className="zoom-info">
            {info ?? translate("zoomDialog.hint")}
          </span>
          <IconButton
            label={translate("zoomDialog.zoomOut")}
            disabled={!view}
            onClick={() => zoomBy(1 / step)}
          >
            <ZoomOut aria-hidden />
          </IconButton>
          <span data-zoom-percent="" className="zoom-percent">
            {view && `${Math.round(view.scale * 100)}%`}
          </span>
          <IconButton
            label={translate("zoomDialog.zoomIn")}
            disabled={!view}
            onClick={() => zoomBy(step)}
          >
            <ZoomIn aria-hidden />
          </IconButton>
          <Button
            look="quiet"
            size="sm"
            aria-label={translate("zoomDialog.fitWindow")}
            disabled={!size}
            onClick={() => setView(fitted())}
          >
            <Maximize aria-hidden />
            <span className="max-md:hidden">{translate("zoomDialog.fitWindow")}</span>
          </Button>
          <Button
            look="quiet"
            size="sm"
            title={translate("zoomDialog.actualSize")}
            className="max-md:hidden"
            disabled={!size}
            onClick={() => setView(centeredView(room(), { w, h }, 1))}
          >
            100%
          </Button>
          {tools && <span className="zoom-tools">{tools}</span>}
          <span aria-hidden className="zoom-gap" />
          <DialogClose asChild>
            <IconButton label={translate("common.close")}>
              <X aria-hidden />
            </IconButton>
          </DialogClose>
        </header>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: The buttons above do the same. */}
        <div
          ref={setViewport}
          className="zoom-viewport"
          onPointerDown={hold}
          onPointerMove={follow}
          onPointerUp={letGo}
          onPointerCancel={letGo}
          onDoubleClick={switchSize}
        >
          {size && view
            ? render({
                position: "absolute",
                left: view.x,
                top: view.y,
                width: w * view.scale,
                height: h * view.scale,
                maxWidth: "none",
              })
            : placeholder}
        </div>
      </DialogContent>
    </Dialog>
  )
}
