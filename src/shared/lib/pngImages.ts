/** Pictures leave the page as PNG; the clipboard takes no other kind. */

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
