/** What the keys of this keyboard type, by their places. Only some browsers tell; elsewhere it is empty. */
interface KeyboardApi {
  readonly getLayoutMap: () => Promise<Iterable<readonly [code: string, character: string]>>
}

let layout: ReadonlyMap<string, string> = new Map()

/** The user may choose another keyboard at any time, which no browser tells. */
export const readKeyboardLayout = async (): Promise<void> => {
  const { keyboard } = navigator as { readonly keyboard?: KeyboardApi }
  try {
    layout = new Map(await keyboard?.getLayoutMap())
  } catch {
    // Not in a frame of another page, say.
  }
}

/** Without any modifier. */
export const characterAt = (code: string): string | undefined => layout.get(code)
