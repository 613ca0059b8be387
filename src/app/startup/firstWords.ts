/** Stands in the page itself: whoever opens it to write may be faster than the application. */
import { makeFirstField } from "#editor/surface/firstField.ts"

// Over plain http there will be no notes to write in.
if (isSecureContext) makeFirstField()
