/**
 * What the user's keys type, by their places on the keyboard. Only some browsers tell;
 * in others the map is empty.
 */
interface KeyboardApi {
  readonly getLayoutMap: () => Promise<Iterable<readonly [code: string, character: string]>>
}

let layout: ReadonlyMap<string, string> = new Map()

/** Reads the layout anew. The user may switch keyboards at any time, and no browser reports that. */
export const readKeyboardLayout = async (): Promise<void> => {
  const { keyboard } = navigator as { readonly keyboard?: KeyboardApi }
  try {
    layout = new Map(await keyboard?.getLayoutMap())
  } catch {
    // The browser refuses, for example in a frame of another page.
  }
}

/** What the key at this place types without any modifier. */
export const characterAt = (code: string): string | undefined => layout.get(code)
