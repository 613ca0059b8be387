/**
 * Where the next word goes: there is one place at most, and a caret shows there. That is the line or field that
 * has the focus, or a line that is about to come (`comingCaret.ts`), which draws its caret into the page until
 * it is there. Where no caret stands, single letters are commands (`wordOrCommand.ts`).
 */

/**
 * A caret that has come by itself, such as that of today's page, only waits: the next deed elsewhere shows that
 * nobody wanted to write. One that was pressed or written at stays, or comes back when the user returns.
 */
let isWaiting = false

export const isCaretWaiting = (): boolean => isWaiting

type Deed = "text" | "command" | "other"

let lastDeed: Deed = "other"

/**
 * Whether the last deed was a single key, like X, which closes a tab. Such keys lead to no caret: it would
 * take the next one as text.
 */
export const isAfterCommand = (): boolean => lastDeed === "command"

/** Whether the last deed was a key in a text, which may be closed by now. */
export const isAfterText = (): boolean => lastDeed === "text"

/** Must be called for every press, also in menus, and when the browser itself leads to a page, as by Back. */
export const endCommand = (): void => {
  lastDeed = "other"
}

/** Must be called for every key. */
export const hearKey = (as: Deed): void => {
  if (as === "text") isWaiting = false
  lastDeed = as
}

/** Must be called for every press outside of popups, after `isCaretWaiting` was asked about it. */
export const hearPress = (): void => {
  isWaiting = false
}

/** A caret comes by itself, for somebody who may only want to read. */
export const waitForWords = (): void => {
  isWaiting = true
}
