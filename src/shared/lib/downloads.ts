/** Saves data as a file in the user's downloads. */
export const downloadBlob = (blob: Blob, name: string): void => {
  const address = URL.createObjectURL(blob)
  const link = document.createElement("a")
  link.href = address
  link.download = name
  // The Android shell only sees clicks on elements of the page.
  document.body.append(link)
  link.click()
  link.remove()
  // Safari reads the address only after the user has allowed the page to save files.
  setTimeout(() => URL.revokeObjectURL(address), 60_000)
}

export const downloadTextFile = (name: string, text: string, type: string): void =>
  downloadBlob(new Blob([text], { type }), name)

// Pictures leave the page as PNG, the only format that the clipboard takes.

export const drawPng = (image: HTMLImageElement, width: number, height: number): Promise<Blob> => {
  const canvas = document.createElement("canvas")
  canvas.width = Math.round(width)
  canvas.height = Math.round(height)
  canvas.getContext("2d")?.drawImage(image, 0, 0, canvas.width, canvas.height)
  return new Promise((resolve, reject) =>
    canvas.toBlob(png => (png ? resolve(png) : reject(new Error("no png"))), "image/png"),
  )
}

/** Copies a picture. Safari allows that only right after the click, so the picture may still be a promise. */
export const copyPng = (png: Promise<Blob>): Promise<void> =>
  navigator.clipboard.write([new ClipboardItem({ "image/png": png })])

/** The data as a `data:` address, for files that must stand alone, such as a picture with its fonts. */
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
