import { type MouseEvent, type RefObject, useEffect, useRef } from "react"
import { flushSync } from "react-dom"
import { rereadMarks } from "#data/bodies/bodyLoading.ts"
import { isUncachedWhileOffline, offlineStore } from "#data/bodies/offlineBodies.ts"
import { isUntouchedPlaceholder } from "#data/objects/seedBody.ts"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { lastEmptyTailBlock } from "#model/blocks/blockSpecs.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { dispatch, dispatchAndFocus, outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { isOverlayOpen } from "#shared/lib/overlays.ts"
import { isPlainPress } from "./startEditing.ts"

/** What is still on its way from the server would push aside the first text of a note. */
const isOnItsWay = (objectId: string): boolean => {
  if (!rereadMarks.getState().ids.has(objectId) || !isUntouchedPlaceholder(objectId)) return false
  const state = offlineStore.getState()
  return !state.offline || isUncachedWhileOffline(state, objectId)
}

/** Goes on writing at the end, in an empty block if there is one. */
export const writeAtEnd = (pane: string): void => {
  const shown = resolvePane(outlineStore.getState(), pane)
  if (!shown || isOnItsWay(shown.objectId)) return
  const { tree, scope } = shown
  const last = lastEmptyTailBlock(tree, scope)
  flushSync(() => {
    if (!last) return dispatchAndFocus({ type: "appendBlock" }, null, pane)
    // One can zoom into a folded block, and then the caret would be out of sight.
    if (scope && tree.blocks.get(scope)?.collapsed) {
      dispatch({ type: "toggleCollapse", id: scope }, undefined, pane)
    }
    setEditing({ id: last, caret: "end", pane })
  })
}

const standsAlone = (tail: Element, page: Element): boolean => {
  for (let at = tail; at !== page; at = at.parentElement!) if (at.nextElementSibling) return false
  return true
}

/** The rest of a page with nothing else below its text belongs to the text, however short that is. */
const usePageFoot = (pane: string, tailRef: RefObject<Element | null>): void => {
  useEffect(() => {
    const tail = tailRef.current
    const page = tail?.closest(".note-scroll")
    if (!tail || !page) return
    const isFoot = (event: Event): boolean => {
      const { target, clientX, clientY } = event as globalThis.MouseEvent
      const { left, right, bottom } = tail.getBoundingClientRect()
      const isBelow = clientY >= bottom && clientX >= left && clientX < right
      return isBelow && (target as Element).contains(tail)
    }
    // Lines are selected by dragging from their text, which mostly ends below it and is a click, too.
    let beganHere = false
    const onPress = (event: Event) => {
      // With a menu open, the press only closes that.
      beganHere = isFoot(event) && !isOverlayOpen(["menu", "dialog"])
    }
    const onClick = (event: Event) => {
      const isFree = beganHere && isFoot(event) && getSelection()?.isCollapsed !== false
      if ((event as globalThis.MouseEvent).button !== 0 || !isFree) return
      if (!currentPref(readingModePref) && standsAlone(tail, page)) writeAtEnd(pane)
    }
    // Before the menu hears of it.
    addEventListener("pointerdown", onPress, true)
    page.addEventListener("click", onClick)
    return () => {
      removeEventListener("pointerdown", onPress, true)
      page.removeEventListener("click", onClick)
    }
  }, [pane, tailRef])
}

/** The free space under an outline. It lies over what follows and takes up no room. */
export const OutlineTail = ({ pane }: { readonly pane: string }) => {
  const ref = useRef<HTMLDivElement>(null)
  usePageFoot(pane, ref)
  const onMouseDown = (event: MouseEvent) => {
    if (!isPlainPress(event)) return
    event.preventDefault()
    writeAtEnd(pane)
  }
  return (
    <div
      ref={ref}
      aria-hidden
      data-outline-tail=""
      className="-mb-10 h-10 cursor-text"
      onMouseDown={onMouseDown}
    />
  )
}
