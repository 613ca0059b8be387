/**
 * Finds the nearest ancestor that overflows and may scroll vertically, starting at the parent;
 * null if there is none.
 */
export const scrolls = (element: Element): boolean =>
  element.scrollHeight > element.clientHeight &&
  ["auto", "scroll"].includes(getComputedStyle(element).overflowY)

export const scrollParentOf = (element: Element | null): Element | null => {
  let parent = element?.parentElement ?? null
  while (parent && !scrolls(parent)) parent = parent.parentElement
  return parent
}
