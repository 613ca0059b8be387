/**
 * The keyboard on the screen of a phone lies over the foot of the window, which stays as high as it
 * was. Whoever zooms in sees less of the page too, but nothing lies over it.
 */
export const keyboardHeight = (): number => {
  const view = globalThis.visualViewport
  return view ? Math.max(0, Math.round(innerHeight - view.height * view.scale)) : 0
}

/** The browser may have pushed the page up, and part of it out of the window. */
export const coveredByKeyboard = (): number =>
  Math.max(0, keyboardHeight() - (globalThis.visualViewport?.offsetTop ?? 0))
