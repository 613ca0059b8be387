import { readTabPosition, saveTabPosition } from "#core/navigation/mainTabs.ts"

/** Scrolls to where the place was left, and remembers from then on; answers the end of it. */
export const keepScrollPosition = (container: Element, key: string): (() => void) => {
  const save = () => saveTabPosition(key, container.scrollTop)
  container.scrollTop = readTabPosition(key)
  container.addEventListener("scroll", save, { passive: true })
  return () => container.removeEventListener("scroll", save)
}
