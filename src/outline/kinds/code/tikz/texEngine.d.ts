/**
 * Types for two packages, limited to the members listed here. The compiler takes these
 * declarations at their word, so they have to match what the packages really export.
 */
declare module "node-tikzjax/dist/library.js" {
  export const pages: number
  export const deleteEverything: () => void
  export const setShowConsole: () => void
  export const writeFileSync: (name: string, bytes: Uint8Array) => void
  export const readFileSync: (name: string) => Uint8Array
  export const setMemory: (memory: ArrayBuffer) => void
  export const setInput: (text: string) => void
  export const setFileLoader: (load: (path: string) => Promise<Uint8Array>) => void
  export const executeAsync: (exports: WebAssembly.Exports) => Promise<void>
}

/**
 * Maps a font's name to its metrics as base64 text, which tfmData decodes.
 */
declare module "@prinsss/dvi2html/lib/tfm/fonts.json" {
  const metrics: Readonly<Record<string, string>>
  export default metrics
}
