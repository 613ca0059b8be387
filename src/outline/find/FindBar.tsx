/** The bar to find and replace text in the note on one side of the window. */
import { CaseSensitive, ChevronDown, ChevronRight, ChevronUp, X } from "lucide-react"
import { type KeyboardEvent, useEffect, useLayoutEffect, useMemo, useRef } from "react"
import { shortcutHint } from "#core/navigation/keys/shortcutKeys.ts"
import { type FindHost, getFindHost } from "#core/navigation/notes/findHost.ts"
import { useRoute } from "#core/navigation/routes/router.ts"
import { panelStore } from "#core/navigation/tabs/panel.ts"
import type { Side } from "#core/navigation/tabs/tabList.ts"
import { zenStore } from "#core/navigation/tabs/zen.ts"
import { type FindMatch, placeOf } from "#model/find/findMatches.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { TextInput } from "#shared/controls/Field.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { showRow } from "../commands/leaveZoom.ts"
import { enterHandlerFor } from "../state/blockRegistries.ts"
import { currentIndex, findInNote } from "./findInNote.ts"
import { clearFindMarks, drawFindMarks, findScroller } from "./findMarks.ts"
import { replaceAll, replaceCurrent } from "./findReplace.ts"
import { placeOfMatch, revealCurrentMatch, stepToMatch, stopRevealing } from "./findReveal.ts"
import { type FindState, findStore, openFindBar } from "./findState.ts"

/**
 * Escape puts the caret where the last match was found, or back where it was if nothing was typed or stepped.
 * The button does that only for those who were writing: a phone would cover the match with its keyboard.
 */
const closeFindBar = (host: FindHost | null, isKey = false): void => {
  // Read before the state is reset below, which forgets the place and the field.
  const { isAtMatch, restoreFocusPlace: place, restoreFocusField: field } = findStore.getState()
  // The match is where the caret goes after Escape, or when a place or field was remembered from
  // before. With the button and neither of them, found stays null and no caret is set.
  const goesOn = isAtMatch && (isKey || place || field)
  const found = host && goesOn ? placeOfMatch(host) : null
  const forgotten = { restoreFocusPlace: null, restoreFocusField: null }
  // Comes before the check for a host, so that the bar closes even when its note is gone.
  findStore.setState({ open: false, activeCodeBlockId: null, ...forgotten })
  if (!host) return
  // A found match goes before the remembered field, and the field before the remembered place. A
  // field that has left the page can't take the focus, so the place is tried instead.
  if (!found && field?.isConnected) {
    field.focus({ preventScroll: true })
    return
  }
  const editing = found ?? place?.editing
  if (!editing) return
  const { id, pane } = editing
  // The block or its pane may be gone since the place was remembered; then the bar just closes.
  const block = resolvePane(outlineStore.getState(), pane)?.tree.blocks.get(id)
  if (!block) return
  showRow(pane, id)
  // A block with a handler of its own is entered by its id alone; for the others setEditing gets
  // the whole place.
  const handler = enterHandlerFor(block)
  if (handler) handler.enter(id)
  else setEditing(editing)
}

/**
 * Gives the note to search on this side, or null if there is none. The host and the id are read as
 * two separate values, and useMemo keeps one object while they stay the same. Otherwise the
 * effects that depend on the host would start again at every render.
 */
const useFindHost = (side: Side): FindHost | null => {
  // The results of these two calls are unused: they make the bar render again when the route or
  // the panel changes, so that getFindHost is asked anew.
  useRoute(({ location }) => location)
  useStateStore(panelStore, state => state)
  const host = useOutlineStore(() => getFindHost(side)?.host)
  const objectId = useOutlineStore(() => getFindHost(side)?.objectId)
  return useMemo(() => (host && objectId ? { side, host, objectId } : null), [side, host, objectId])
}

/** Draws the marks again whenever rows appear or change. */
const useFindMarks = (host: FindHost | null, matches: readonly FindMatch[], current: number) => {
  // A layout effect runs before the browser paints, so that a step doesn't show the old mark for a
  // moment.
  useLayoutEffect(() => {
    if (host) drawFindMarks(host, matches, current)
  }, [host, matches, current])
  useEffect(() => {
    const scroller = host && findScroller(host.side)
    if (!scroller) return
    let frame = 0
    // Several changes before the next frame lead to one drawing, as each cancels the frame asked
    // for before. The matches are found anew there, since this effect depends on the host alone
    // and the list from its own render may be out of date.
    const observer = new MutationObserver(() => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(() => {
        const now = findInNote(host)
        drawFindMarks(host, now, currentIndex(now))
      })
    })
    // Attributes aren't observed. drawFindMarks sets one on the pictures it marks, and observing
    // it would make each drawing ask for the next.
    observer.observe(scroller, { childList: true, subtree: true, characterData: true })
    return () => {
      observer.disconnect()
      // A frame still waiting would draw the marks again after they were cleared.
      cancelAnimationFrame(frame)
      stopRevealing()
      clearFindMarks()
    }
  }, [host])
}

/**
 * One shared list, since a new one at each read would count as a change and draw the marks again.
 */
const noMatches: readonly FindMatch[] = []

/**
 * Changes what is searched for and starts again at the first match. The index comes after the
 * given fields, so it is 0 whatever they hold.
 */
const change = (fields: Partial<FindState>, host: FindHost | null): void => {
  findStore.setState({ ...fields, activeIndex: 0, isAtMatch: true })
  // The query is read from the store again, as the fields may just have changed it. An emptied one
  // has nothing to reveal.
  if (host && findStore.getState().query) revealCurrentMatch(host)
}

/** Runs at every change of the value, but not at first. */
const useOnChange = (value: unknown, run: () => void): void => {
  const seen = useRef(value)
  useEffect(() => {
    // Equal at the first run, which is how mounting is left out. Since run isn't a dependency, the
    // one called is from the render that brought the new value.
    if (seen.current === value) return
    seen.current = value
    run()
  }, [value])
}

/** Mounted only while the bar is open on this side. */
export const FindBar = ({ side }: { readonly side: Side }) => {
  useLanguage()
  const state = useStateStore(findStore, find => find)
  const { query, replacement, matchCase, replaceOpen, focusSeq, stepSeq, stepDir } = state
  const isZen = useStateStore(zenStore, zen => zen.on && zen.side === side)
  const host = useFindHost(side)
  // The search also depends on the find state, which the outline store doesn't hold. The
  // subscription to findStore above renders the bar again when that changes.
  const matches = useOutlineStore(() => (host ? findInNote(host) : noMatches))
  const current = currentIndex(matches)
  const findField = useRef<HTMLInputElement>(null)
  const replaceField = useRef<HTMLInputElement>(null)
  useFindMarks(host, matches, current)

  // With null, closing resets the state and leaves the focus alone.
  useEffect(() => {
    if (!host) closeFindBar(null)
  }, [host])
  // Runs at mounting and whenever focusSeq changes, so a bar that is already open can be asked to
  // take the focus again. The text is selected so that typing replaces it.
  useLayoutEffect(() => {
    const field = state.focusTarget === "replace" ? replaceField.current : findField.current
    field?.focus()
    field?.select()
    if (host && query) revealCurrentMatch(host)
  }, [focusSeq])
  // Each new stepSeq asks for one step, so two steps in the same direction are told apart.
  useOnChange(stepSeq, () => host && stepToMatch(host, stepDir))
  // Another note on this side is searched from its first match, and closing no longer returns to
  // the field remembered earlier.
  useOnChange(host?.objectId, () =>
    change({ activeCodeBlockId: null, restoreFocusField: null }, host),
  )
  // Undefined if nothing is found, since the index is then -1.
  const match = matches[current]
  const lastMatch = useRef(match)
  // For replacing fewer places are found. The current one stays, if it is among them.
  useOnChange(replaceOpen, () => {
    // Without a last match the first comparison fails, so placeOf isn't called with undefined.
    const isLast = (each: FindMatch) =>
      each.from === lastMatch.current?.from && placeOf(each) === placeOf(lastMatch.current)
    // If the third of three matches was current and the first is no longer found, the same place
    // now has index 1. If it is gone itself, -1 becomes 0.
    findStore.setState({ activeIndex: Math.max(0, matches.findIndex(isLast)) })
    if (host && query) revealCurrentMatch(host)
  })
  // Must stay below the effect for replaceOpen. Effects run in their order here, so that one still
  // sees the match of the render before.
  useEffect(() => {
    lastMatch.current = match
  })
  // Stands after all the hooks, which React needs to be called in the same order at every render.
  if (!host) return null

  const onKeyDown = (event: KeyboardEvent) => {
    // While a word is being composed, as in Japanese, Enter and Escape belong to the input method.
    if (isComposingKey(event.nativeEvent)) return
    const { key, shiftKey, altKey, metaKey, ctrlKey, target } = event
    // The target is compared so that Enter on a button of the bar still presses that button.
    const isEnterIn = (field: typeof findField) => key === "Enter" && target === field.current
    if (key === "Escape") closeFindBar(host, true)
    else if (isEnterIn(findField)) stepToMatch(host, shiftKey ? -1 : 1)
    else if (isEnterIn(replaceField)) {
      // Enter replaces one match, and with Ctrl or Cmd all of them. With Shift alone or with Alt
      // it replaces nothing, but the key still counts as handled.
      if ((metaKey || ctrlKey) && !altKey) replaceAll(host)
      else if (!shiftKey && !altKey) replaceCurrent(host)
    } else if (key === "Tab" && !shiftKey && target === findField.current && replaceOpen) {
      // Tab leads straight from the search field to the replacement; the buttons between them are
      // reached by Shift and Tab.
      replaceField.current?.focus()
      // Selected like any field that Tab reaches, so that typing replaces the old text.
      replaceField.current?.select()
    } else return
    // Reached for the keys handled above; the others have returned and keep their usual effect.
    event.preventDefault()
    event.stopPropagation()
  }

  // With no matches isFixed is true as well, because every holds for an empty list. So the buttons
  // for stepping and for replacing are all disabled.
  const isNothing = !matches.length
  // Nothing can replace the text of a link.
  const isFixed = matches.every(({ links }) => links)
  return (
    <section
      aria-label={translate("noteFind.menu")}
      data-note-find-bar={side}
      className={classNames(
        "floating float-in absolute right-4 z-30 grid w-[min(25rem,calc(100%-2rem))] gap-1.5 p-1.5",
        isZen ? "top-3" : "top-14",
      )}
      onKeyDown={onKeyDown}
    >
      <div className="flex items-center gap-0.5 max-md:flex-wrap">
        <IconButton
          size="sm"
          label={translate("noteFind.toggleReplace")}
          keys={shortcutHint("replaceInNote")}
          aria-expanded={replaceOpen}
          onClick={() =>
            replaceOpen ? findStore.setState({ replaceOpen: false }) : openFindBar(side, true)
          }
        >
          <ChevronRight
            aria-hidden
            className={classNames("transition-transform", replaceOpen && "rotate-90")}
          />
        </IconButton>
        <span className="relative min-w-0 flex-1 max-md:order-first max-md:basis-full">
          <TextInput
            ref={findField}
            value={query}
            placeholder={translate("noteFind.findPlaceholder")}
            aria-label={translate("noteFind.findPlaceholder")}
            autoComplete="off"
            data-keeps-focus=""
            spellCheck={false}
            className={query && "pr-20"}
            onChange={event => change({ query: event.target.value }, host)}
          />
          {query && (
            <span
              role="status"
              data-find-count=""
              className={classNames(
                "pointer-events-none absolute inset-y-0 right-2.5 flex items-center text-xs tabular-nums",
                isNothing ? "text-destructive" : "text-muted-foreground",
              )}
            >
              {isNothing
                ? translate("noteFind.noResults")
                : translate("noteFind.count", { current: current + 1, total: matches.length })}
            </span>
          )}
        </span>
        <IconButton
          size="sm"
          label={translate("noteFind.matchCase")}
          pressed={matchCase}
          className="max-md:ms-auto"
          onClick={() => change({ matchCase: !matchCase }, host)}
        >
          <CaseSensitive aria-hidden />
        </IconButton>
        <IconButton
          size="sm"
          label={translate("noteFind.previous")}
          disabled={isNothing}
          onClick={() => stepToMatch(host, -1)}
        >
          <ChevronUp aria-hidden />
        </IconButton>
        <IconButton
          size="sm"
          label={translate("noteFind.next")}
          disabled={isNothing}
          onClick={() => stepToMatch(host, 1)}
        >
          <ChevronDown aria-hidden />
        </IconButton>
        <IconButton
          size="sm"
          label={translate("noteFind.close")}
          keys="Esc"
          onClick={() => closeFindBar(host)}
        >
          <X aria-hidden />
        </IconButton>
      </div>
      {replaceOpen && (
        <div className="flex items-center gap-1.5 max-md:flex-wrap md:ps-7">
          <TextInput
            ref={replaceField}
            value={replacement}
            placeholder={translate("noteFind.replacePlaceholder")}
            aria-label={translate("noteFind.replacePlaceholder")}
            autoComplete="off"
            data-keeps-focus=""
            className="min-w-0 flex-1 max-md:basis-full"
            onChange={event => findStore.setState({ replacement: event.target.value })}
          />
          <Button size="sm" disabled={isFixed} onClick={() => replaceCurrent(host)}>
            {translate("noteFind.replace")}
          </Button>
          <Button size="sm" disabled={isFixed} onClick={() => replaceAll(host)}>
            {translate("noteFind.replaceAll")}
          </Button>
        </div>
      )}
    </section>
  )
}
