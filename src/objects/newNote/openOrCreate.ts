import { flushSync } from "react-dom"
import { navigateToObject } from "#core/navigation/routes/router.ts"
import { findOrCreateTitled, resolveOrCreateId } from "#data/objects/byTitle.ts"
import { createsInstantly } from "#editor/menus/newTitleClasses.ts"
import { expectCaret, writeTypedText } from "#editor/surface/typeAhead.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { openAndWrite } from "../page/openAndWrite.ts"

/**
 * Opens the note of that title, day or period. A new one is written in at once: to be called in the
 * event itself, since what is typed from then on is its text.
 */
export const openOrCreateTitled = async (title: string, classId: string): Promise<void> => {
  const { objects, saveState } = outlineStore.getState()
  // On a new device it is written only after the first download, and what is typed needs a place before.
  const isInstant = createsInstantly(title, classId) || saveState === "loading"
  let leaveCaret: (() => void) | null = null
  // The popup that the title was typed in has just been closed, and holds on to the focus until drawn.
  flushSync(() => {})
  try {
    const creation = isInstant
      ? Promise.resolve(resolveOrCreateId(title, classId))
      : findOrCreateTitled(title, classId).then(({ id }) => id)
    leaveCaret = expectCaret(
      document.activeElement ?? document.body,
      async text => writeTypedText(await creation, text),
      title,
    )
    const id = await creation
    if (objects.has(id)) {
      leaveCaret()
      navigateToObject(id)
    } else await openAndWrite(id, leaveCaret)
  } catch (error) {
    leaveCaret?.()
    toastFailure(error)
  }
}
