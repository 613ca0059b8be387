/**
 * Whether this application has files of its own in the browser. Private windows of Firefox and Safari refuse
 * them, and GNOME's browser has none at all.
 */
export const hasBrowserFiles = async (): Promise<boolean> => {
  try {
    await navigator.storage.getDirectory()
    return true
  } catch {
    return false
  }
}
