/** Remembers where each tab was scrolled to, even after a reload. */
import { onNotesLeave } from "#data/account/accountSwitch.ts"
import { storedJson } from "#data/prefs/localValues.ts"
import { attributeSelector, readAttribute } from "#shared/lib/domAttributes.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"

/**
 * Every place that a tab has shown has an entry. Without a limit they could fill the storage, and no
 * preference could be saved any more.
 */
const mostPositions = 500

const storedPositions = storedJson("plenk-os:tab-positions", (stored): Record<string, number> => {
  const entries = Object.entries(isRecord(stored) ? stored : {})
  return Object.fromEntries(
    entries.filter((entry): entry is [string, number] => {
      const offset = entry[1]
      return typeof offset === "number" && Number.isFinite(offset) && offset >= 0
    }),
  )
})

/** The position that changed last is at the end. */
const positions = new Map(Object.entries(storedPositions.read()))

interface CardPlace {
  readonly id: string
  /** Among all cards. */
  readonly index: number
  /** Below the upper edge of the container, in pixels. */
  readonly top: number
}

/**
 * The first two cards on the screen, if a tab was scrolled into a list of them. On return the cards above
 * have other heights until their texts are there.
 */
const cardPlaces = new Map<string, readonly CardPlace[]>()

const listCards = (container: HTMLElement): readonly HTMLElement[] => [
  ...container.querySelectorAll<HTMLElement>(attributeSelector("listCard")),
]

const placeCards = (container: HTMLElement): readonly CardPlace[] => {
  const { top } = container.getBoundingClientRect()
  const cards = listCards(container)
  const first = cards.findIndex(card => card.getBoundingClientRect().bottom > top)
  const places = cards.slice(first, first + 2).map((card, at) => ({
    id: readAttribute(card, "listCard")!,
    index: first + at,
    top: card.getBoundingClientRect().top - top,
  }))
  const isAboveList = first === 0 && places[0]!.top > 0
  return first < 0 || isAboveList ? [] : places
}

/** How far the container has to scroll for the cards to stand in their places; null without the cards. */
const distanceToCards = (container: HTMLElement, places: readonly CardPlace[]): number | null => {
  const cards = listCards(container)
  const found = places.flatMap(({ id, index, top }) => {
    const at = cards.findIndex(card => readAttribute(card, "listCard") === id)
    return at < 0 ? [] : [{ card: cards[at]!, top, moves: Math.abs(at - index) }]
  })
  // A note that was edited meanwhile may have gone to the top, and a task that was ticked to the end.
  const [steady] = found.sort((a, b) => a.moves - b.moves)
  if (!steady) return null
  const { top } = container.getBoundingClientRect()
  return steady.card.getBoundingClientRect().top - top - steady.top
}

let positionTimer: ReturnType<typeof setTimeout> | undefined

const writePositions = () => {
  if (positionTimer === undefined) return
  clearTimeout(positionTimer)
  positionTimer = undefined
  storedPositions.write(Object.fromEntries(positions))
}

atPageEnd("leave", writePositions)

// The keys contain names of notes and searched words, which the next account must not see.
onNotesLeave(() => {
  clearTimeout(positionTimer)
  positionTimer = undefined
  positions.clear()
  cardPlaces.clear()
  storedPositions.remove()
})

export const readTabPosition = (key: string): number => positions.get(key) ?? 0

export const saveTabPosition = (key: string, offset: number): void => {
  positions.delete(key)
  positions.set(key, offset)
  if (positions.size > mostPositions) {
    const oldest = positions.keys().next().value!
    positions.delete(oldest)
    cardPlaces.delete(oldest)
  }
  clearTimeout(positionTimer)
  positionTimer = setTimeout(writePositions, 200)
}

/**
 * Scrolls to the last position and remembers new ones. Waits for content that loads late, until the
 * user scrolls, presses or types. Returns the function that ends this.
 */
export const keepScrollPosition = (container: HTMLElement, key: string): (() => void) => {
  const place = readTabPosition(key)
  const cards = cardPlaces.get(key) ?? []
  /** As near to the last position as the content allows. `NaN` once it no longer waits. */
  let nearest = container.scrollTop
  // Otherwise the browser would keep the visible content in place, which looks
  // as if the user had scrolled.
  const content = container.firstElementChild as HTMLElement
  content.style.overflowAnchor = "none"
  const settle = () => {
    if (!Number.isNaN(nearest)) content.style.overflowAnchor = ""
    nearest = Number.NaN
    growth.disconnect()
  }
  const restore = () => {
    const isMoved = container.scrollTop !== nearest
    if (!isMoved) {
      const distance = distanceToCards(container, cards)
      container.scrollTop = distance === null ? place : container.scrollTop + distance
      nearest = container.scrollTop
    }
    // Browsers round positions to the pixels of the screen.
    if (isMoved || (!cards.length && nearest > place - 1)) settle()
  }
  const save = () => {
    if (container.scrollTop === nearest) return
    settle()
    saveTabPosition(key, container.scrollTop)
    cardPlaces.set(key, placeCards(container))
  }
  const growth = new ResizeObserver(restore)
  growth.observe(content)
  restore()
  const listening = new AbortController()
  const options = { passive: true, signal: listening.signal }
  container.addEventListener("scroll", save, options)
  container.addEventListener("pointerdown", settle, options)
  container.addEventListener("keydown", settle, options)
  return () => {
    settle()
    listening.abort()
  }
}

/**
 * Scrolls an element inside the page, whose content is there, to its last position, and remembers new
 * ones. `first` is its position until it has been scrolled. Returns the function that ends this.
 */
export const keepInnerPosition = (
  element: HTMLElement,
  key: string,
  side: "scrollLeft" | "scrollTop",
  first = 0,
): (() => void) => {
  const place = positions.get(key) ?? first
  if (place) element[side] = place
  const save = () => saveTabPosition(key, element[side])
  element.addEventListener("scroll", save, { passive: true })
  return () => element.removeEventListener("scroll", save)
}
