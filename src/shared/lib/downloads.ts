/** How files and pictures leave the page. */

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

// Pictures leave the page as PNG; the clipboard takes no other kind

export const drawPng = (image: HTMLImageElement, width: number, height: number): Promise<Blob> => {
  const canvas = document.createElement("canvas")
  canvas.width = Math.round(width)
  canvas.height = Math.round(height)
  canvas.getContext("2d")?.drawImage(image, 0, 0, canvas.width, canvas.height)
  return new Promise((resolve, reject) =>
    canvas.toBlob(png => (png ? resolve(png) : reject(new Error("no png"))), "image/png"),
  )
}

/** Safari allows the write only right after the click, so it must not wait for the picture. */
export const copyPng = (png: Promise<Blob>): Promise<void> =>
  navigator.clipboard.write([new ClipboardItem({ "image/png": png })])

/** The content itself as an address, for what must stand alone, such as a picture with its fonts. */
export const dataUrlOf = (content: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(content)
  })

/** Sizes of whole files as people know them from their file manager: "0.1 MB", "1.2 GB". */
export const formatFileSize = (bytes: number): string =>
  bytes >= 1e9 ? `${(bytes / 1e9).toFixed(1)} GB` : `${Math.max(0.1, bytes / 1e6).toFixed(1)} MB`
