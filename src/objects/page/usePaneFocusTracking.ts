/*
 * Records visits to an object in the recent visits store, but only while its page is really
 * visible on screen. An effect checks this when the object, its readiness or the requested intent
 * changes, and again on resize and when the tab's visibility changes. Presses and focus inside the
 * returned element count as visits too, as long as they belong to this pane. The returned ref must
 * sit on the same element as the handlers, since without it no page counts as shown.
 */
import { type FocusEvent, type PointerEvent, useEffect, useRef } from "react"
import { recentVisitsStore, recordVisit } from "#core/navigation/notes/recentVisits.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { attributeSelector, paneOfElement } from "#shared/lib/domAttributes.ts"

/** Parts of the page that show other notes. */
const foreignPart = "[data-backlinks]"

const isLaidOut = (wrapper: HTMLElement): boolean => {
  const hasNoBox = getComputedStyle(wrapper).display === "contents"
  // An element with `display: contents` has no box and so no client rects, even when its children
  // are visible. The outline inside is measured instead.
  const box = hasNoBox ? wrapper.querySelector(attributeSelector("outline")) : wrapper
  return Boolean(box?.getClientRects().length)
}

const isOfPane = (target: EventTarget, pane: string): boolean => {
  if (!(target instanceof Element) || target.closest(foreignPart)) return false
  const owner = paneOfElement(target)
  // An element outside of any pane, such as a page heading, counts for this pane.
  return owner === null || owner === pane
}

/**
 * Records that the user has seen an object, for the lists of recent notes. The answer belongs on an
 * element around the object's page.
 */
export const usePaneFocusTracking = (
  objectId: string | null,
  ready: boolean,
  pane: string,
  inPanel = false,
) => {
  const ref = useRef<HTMLDivElement>(null)
  const recorded = useRef<string | null>(null)
  const intent = useStateStore(recentVisitsStore, ({ mainIntent, panelIntent }) =>
    inPanel ? panelIntent : mainIntent,
  )

  useEffect(() => {
    if (!ready || !objectId) return
    const isShown = () =>
      document.visibilityState === "visible" && ref.current !== null && isLaidOut(ref.current)
    const check = () => {
      if (!isShown()) return
      if (!inPanel && recorded.current !== objectId) {
        recorded.current = objectId
        recordVisit(objectId, true)
      }
      const state = recentVisitsStore.getState()
      const request = inPanel ? state.panelIntent : state.mainIntent
      const answered = inPanel ? state.handled : state.mainHandled
      // Each request is answered once: with 4 handled, request 5 is recorded and 5 becomes
      // handled, so the next resize stops here.
      if (request?.id !== objectId || request.sequence <= answered) return
      recentVisitsStore.setState({ [inPanel ? "handled" : "mainHandled"]: request.sequence })
      recordVisit(objectId)
    }
    const comeBack = () => {
      check()
      // Only the object visited last is renewed on return.
      if (isShown() && recentVisitsStore.getState().last === objectId) recordVisit(objectId, true)
    }
    check()
    window.addEventListener("resize", check)
    document.addEventListener("visibilitychange", comeBack)
    return () => {
      window.removeEventListener("resize", check)
      document.removeEventListener("visibilitychange", comeBack)
    }
    // `intent` is listed, since a new request counts even for the same object.
  }, [objectId, ready, inPanel, intent])

  const recordUse = ({ target }: PointerEvent | FocusEvent) => {
    if (ready && objectId && isOfPane(target, pane)) recordVisit(objectId)
  }
  return { ref, onPointerDownCapture: recordUse, onFocusCapture: recordUse }
}
