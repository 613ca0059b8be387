/**
 * Tells this page apart from others that are open in the browser. Empty on plain http, where browsers
 * make no UUIDs and the application only says that it can't run.
 */
export const pageId: string = globalThis.isSecureContext === false ? "" : crypto.randomUUID()
