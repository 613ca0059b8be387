/** Saves something that the page has made as a file, as a click on a link to it would. */
export const downloadBlob = (blob: Blob, name: string, keptMs = 60_000): void => {
  const address = URL.createObjectURL(blob)
  const link = document.createElement("a")
  link.href = address
  link.download = name
  // The shell for Android sees only clicks in the page.
  document.body.append(link)
  link.click()
  link.remove()
  // The browser has begun to read it by then.
  setTimeout(() => URL.revokeObjectURL(address), keptMs)
}

export const downloadTextFile = (name: string, text: string, type: string): void =>
  downloadBlob(new Blob([text], { type }), name, 1000)
