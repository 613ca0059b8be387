/**
 * How near the caret may come to the edges of the page, in pixels. At the lower edge it has some room, so that
 * one sees what follows. But whoever presses one of the lowest lines and writes there finds the page where it
 * was: the caret keeps the room that it had, and new lines move the page by their own height.
 */
import type { EditorView } from "prosemirror-view"
import { outlineStore } from "#model/store/outlineStore.ts"
import { clamp } from "#shared/lib/clamp.ts"
import { pageScrollers } from "#shared/lib/domAttributes.ts"
import { coveredByKeyboard } from "#shared/lib/platform.ts"
import { isDragging } from "./viewInternals.ts"

const usualRoom = 72

/** The room below the caret before the last key. */
let roomBefore = usualRoom

const coveredRoom = (): number => {
  const covered = coveredByKeyboard()
  if (!covered) return 8
  // Above the keyboard of a phone, a bar with tools covers the end of a table.
  return covered + (outlineStore.getState().editing?.cell ? 64 : 16)
}

const measureRoom = (view: EditorView): void => {
  const page = view.dom.closest(pageScrollers)?.getBoundingClientRect()
  const { top, bottom } = view.coordsAtPos(view.state.selection.head, 1)
  const isInSight = page && bottom > page.top && top < page.bottom
  roomBefore = isInSight ? page.bottom - bottom : usualRoom
}

export const roomAtEdges = {
  top: 8,
  right: 5,
  get bottom() {
    const least = coveredRoom()
    return clamp(roomBefore, least, Math.max(usualRoom, least))
  },
  left: 5,
}

/** Before anything is written, the page still stands as the user sees it. */
export const measureRoomBeforeInput = (view: EditorView): void => {
  for (const type of ["keydown", "beforeinput"]) {
    view.dom.addEventListener(type, () => measureRoom(view), { capture: true })
  }
}

/** The text that is pressed stays where it is. A drag from there scrolls the page only at its edge. */
export const staysUnderPointer = (view: EditorView): boolean => {
  const isDrag = isDragging(view)
  if (isDrag) roomBefore = 0
  return isDrag === false
}
