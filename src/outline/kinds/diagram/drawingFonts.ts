/** Must be imported before the canvas's package, which reads this address when it loads. */
declare global {
  interface Window {
    EXCALIDRAW_ASSET_PATH: string
  }
}

window.EXCALIDRAW_ASSET_PATH = "/app/drawing/"

export {}
