import { useLayoutEffect } from "react"
import { followRoute, mainTabPositionKey, mainTabsStore } from "#core/navigation/mainTabs.ts"
import { hasNotes } from "#model/objects/classRegistry.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { keepScrollPosition } from "../scrollPosition.ts"
import { useLocationHref } from "../useLocationHref.ts"

/** A note whose text is still to come is too short to be scrolled. */
const isWhole = ({ objects, trees }: OutlineState, objectId: string): boolean =>
  trees.has(objectId) || !hasNotes(objects.get(objectId)?.objectClassId ?? "")

/** The tab of the address has its own scroll position, once what it shows is there. */
const useScrollPosition = (href: string): void => {
  const key = useStateStore(mainTabsStore, ({ tabs, active }) => {
    const tab = tabs.find(({ id }) => id === active)
    return tab?.href === href ? mainTabPositionKey(tab) : null
  })
  const objectId = useStateStore(
    mainTabsStore,
    ({ tabs, active }) => tabs.find(({ id }) => id === active)?.objectId,
  )
  const isShown = useOutlineStore(
    state =>
      state.saveState !== "loading" &&
      (!objectId || (state.objectId === objectId && isWhole(state, objectId))),
  )
  useLayoutEffect(() => {
    const container = document.querySelector(attributeSelector("scroll"))
    if (!key || !isShown || !container) return
    let end = () => {}
    const frame = requestAnimationFrame(() => {
      end = keepScrollPosition(container, key)
    })
    return () => {
      cancelAnimationFrame(frame)
      end()
    }
  }, [key, isShown])
}

/** Keeps the tabs with the address, also in full screen, which shows none. */
export const MainTabFollower = () => {
  const href = useLocationHref()
  const objects = useOutlineStore(state => state.objects)
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  useLayoutEffect(() => followRoute(href), [href, objects, isLoading])
  useScrollPosition(href)
  return null
}
