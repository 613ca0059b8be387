import { openObjectFrom } from "#core/navigation/links/linkClicks.tsx"
import { expectCaret, writeTypedText } from "#editor/surface/typeAhead.ts"
import { openAndWrite } from "#objects/page/openAndWrite.ts"
import { isInRightPanel } from "#shared/lib/domAttributes.ts"

/** Opens a note that was just made in the database at that element; what is typed next is its text. */
export const openCreated = (element: Element | null, objectId: string): void => {
  if (isInRightPanel(element)) {
    openObjectFrom(element)(objectId)
    return
  }
  const leaveCaret = expectCaret(document.body, text => writeTypedText(objectId, text), null)
  void openAndWrite(objectId, leaveCaret)
}
