/**
 * This script is in the page itself, since the user may begin to type before the application is
 * loaded.
 */
import { makeFirstField } from "#editor/nextWord/firstField.ts"
import { holdFirstKeys } from "./firstKeys.ts"

// Over plain http the application doesn't open.
if (isSecureContext) {
  makeFirstField()
  holdFirstKeys()
}
