/** Must run before the canvas's own module, which reads the address of its fonts when it loads. */
declare global {
  interface Window {
    EXCALIDRAW_ASSET_PATH: string
  }
}

window.EXCALIDRAW_ASSET_PATH = "/app/drawing/"

export {}
