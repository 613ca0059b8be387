/** An address outside of the application. The page behind it learns nothing of this one. */
export const openInBrowser = (url: string): void => {
  window.open(url, "_blank", "noopener,noreferrer")
}
