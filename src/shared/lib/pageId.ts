/**
 * Names this page among all that the browser has open. Over plain http browsers make no such names, and
 * the page only says so.
 */
export const pageId: string = globalThis.isSecureContext === false ? "" : crypto.randomUUID()
