/** Saves something that the page has made as a file, as a click on a link to it would. */
export const downloadBlob = (blob: Blob, name: string): void => {
  const address = URL.createObjectURL(blob)
  const link = document.createElement("a")
  link.href = address
  link.download = name
  // The shell for Android sees only clicks in the page.
  document.body.append(link)
  link.click()
  link.remove()
  // Safari reads it only once the user has allowed the page to save files.
  setTimeout(() => URL.revokeObjectURL(address), 60_000)
}

export const downloadTextFile = (name: string, text: string, type: string): void =>
  downloadBlob(new Blob([text], { type }), name)
