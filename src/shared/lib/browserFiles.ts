/**
 * Whether the browser gives the application a file system of its own. Private windows of Firefox and
 * Safari refuse it, and GNOME's browser has none.
 */
export const hasBrowserFiles = async (): Promise<boolean> => {
  try {
    await navigator.storage.getDirectory()
    return true
  } catch {
    return false
  }
}
