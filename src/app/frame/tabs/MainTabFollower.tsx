import { useLayoutEffect } from "react"
import { objectPath } from "#core/navigation/links/linkForms.ts"
import { useLocationHref, useRoute } from "#core/navigation/routes/router.ts"
import { routeKey } from "#core/navigation/routes/routes.ts"
import {
  followRoute,
  type MainTabsState,
  mainTabPositionKey,
  mainTabsStore,
} from "#core/navigation/tabs/mainTabs.ts"
import {
  keepScrollPosition,
  readTabPosition,
  saveTabPosition,
} from "#core/navigation/tabs/scrollPositions.ts"
import { isTodaysAddress } from "#editor/nextWord/firstField.ts"
import { keepCaretsOfTabs } from "#editor/nextWord/returningCaret.ts"
import { useToday } from "#model/dates/useToday.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { forgetRoom } from "#outline/pane/steadyLine.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"

const isBlockHref = (href: string): boolean => /^\/o\/[^/]+\/b\//.test(href)

/** Restores the scroll position of the tab, once its page is shown. */
const useScrollPosition = (): void => {
  const href = useRoute(({ shown }) => (shown ? shown.pathname + shown.query : ""))
  const tab = useStateStore(mainTabsStore, ({ tabs, active }) =>
    tabs.find(({ id }) => id === active),
  )
  // While the note is loading, the previous one is still shown.
  const isShown = useOutlineStore(state => !tab?.objectId || tab.objectId === state.objectId)
  const today = useToday()
  // Today's page is another one every day.
  const day = isTodaysAddress(`#${href}`) ? `:${today}` : ""
  const key = tab && tab.href === href && isShown ? mainTabPositionKey(tab) + day : null
  useLayoutEffect(() => {
    const container = document.querySelector<HTMLElement>(attributeSelector("scroll"))
    if (!key || !container) return
    forgetRoom(container)
    // A link to a block scrolls to that, and not to where the user was before.
    const showsBlock = isBlockHref(href)
    if (showsBlock) container.scrollTop = 0
    let end = () => {}
    const frame = requestAnimationFrame(() => {
      if (showsBlock) saveTabPosition(key, container.scrollTop)
      end = keepScrollPosition(container, key)
    })
    return () => {
      cancelAnimationFrame(frame)
      end()
    }
  }, [key])
}

/**
 * When the user leaves a tab that was opened by a link to a block, the tab forgets the block. On
 * return it shows the place where the user was.
 */
const forgetBlock = ({ tabs, active }: MainTabsState, previous: MainTabsState): void => {
  const previousTab = tabs.find(({ id }) => id === previous.active)
  if (!previousTab?.objectId || previousTab.id === active || !isBlockHref(previousTab.href)) return
  const note = { ...previousTab, ...routeKey(objectPath(previousTab.objectId)) }
  saveTabPosition(mainTabPositionKey(note), readTabPosition(mainTabPositionKey(previousTab)))
  mainTabsStore.setState({ tabs: tabs.map(tab => (tab === previousTab ? note : tab)) })
}

/** Keeps the tabs in step with the address. Also needed in full screen, where no tabs are shown. */
export const MainTabFollower = () => {
  const href = useLocationHref()
  const objects = useOutlineStore(state => state.objects)
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  useLayoutEffect(() => mainTabsStore.subscribe(forgetBlock), [])
  useLayoutEffect(keepCaretsOfTabs, [])
  useLayoutEffect(() => followRoute(href), [href, objects, isLoading])
  useScrollPosition()
  return null
}
