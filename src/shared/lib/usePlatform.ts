/*
 * Lets components draw again when a media query changes its answer. Every hook pairs a
 * subscription with a function that reads the present state, and React draws again only if that
 * state differs.
 */
import { useSyncExternalStore } from "react"
import {
  finePointerQuery,
  hasFinePointer,
  isTabletWidth,
  mediaQuery,
  phoneWidthQuery,
  prefersReducedMotion,
  reducedMotionQuery,
  tabletWidthQuery,
} from "./platform.ts"

/**
 * Runs once per query, outside the hooks, because React subscribes anew whenever it gets a
 * different function.
 */
const follow = (query: string) => (listener: () => void) => {
  const list = mediaQuery(query)
  list?.addEventListener("change", listener)
  return () => list?.removeEventListener("change", listener)
}

const followPhoneWidth = follow(phoneWidthQuery)
const followTabletWidth = follow(tabletWidthQuery)
const followFinePointer = follow(finePointerQuery)
const followReducedMotion = follow(reducedMotionQuery)
/**
 * At 767 pixels this is true, at 768 false.
 */
const isNarrow = () => window.innerWidth < 768

export const useIsPhoneWidth = (): boolean => useSyncExternalStore(followPhoneWidth, isNarrow)

export const useIsTabletWidth = (): boolean =>
  useSyncExternalStore(followTabletWidth, isTabletWidth)

export const useHasFinePointer = (): boolean =>
  useSyncExternalStore(followFinePointer, hasFinePointer)

export const usePrefersReducedMotion = (): boolean =>
  useSyncExternalStore(followReducedMotion, prefersReducedMotion)
