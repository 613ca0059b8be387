import type { CommandId } from "#core/navigation/keys/commandTable.ts"
import { matchesShortcut } from "#core/navigation/keys/shortcutKeys.ts"

/** These change the line or the next letters, and so have to wait for the line together with the letters. */
const commands: readonly CommandId[] = [
  "bold",
  "italic",
  "strike",
  "underline",
  "code",
  "highlight",
  "heading0",
  "heading2",
  "heading3",
  "heading4",
  "todo",
  "newline",
  "indent",
  "outdent",
]

export const isHeldKey = (event: KeyboardEvent): boolean =>
  commands.some(id => matchesShortcut(id, event))
