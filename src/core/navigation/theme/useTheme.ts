import { useSyncExternalStore } from "react"
import { isDark } from "./themeStore.ts"

/** Follows the attributes themselves: printing and theme copies change them without the store. */
const rootWatch =
  (attributeFilter: readonly string[]) =>
  (listener: () => void): (() => void) => {
    const observer = new MutationObserver(listener)
    observer.observe(document.documentElement, { attributeFilter: [...attributeFilter] })
    return () => observer.disconnect()
  }

const watchScheme = rootWatch(["class"])
const watchLook = rootWatch(["class", "data-theme", "data-contrast"])

const themeSignature = (): string => {
  const root = document.documentElement
  const theme = root.getAttribute("data-theme") ?? ""
  const contrast = root.getAttribute("data-contrast") ?? ""
  return `${theme}|${isDark() ? "dark" : "light"}|${contrast}`
}

/** For what is drawn outside the style sheet. */
export const useIsDark = (): boolean => useSyncExternalStore(watchScheme, isDark, () => false)

/** Changes whenever the values of the colour tokens may have changed. */
export const useThemeSignature = (): string =>
  useSyncExternalStore(watchLook, themeSignature, () => "")
