/** The search palette. It finds notes and blocks, makes notes and runs commands. */
import { Search } from "lucide-react"
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from "react"
import { combinationLabel } from "#core/navigation/keys/shortcutKeys.ts"
import { navigateToHref, navigateToObject } from "#core/navigation/routes/router.ts"
import { searchQuery } from "#core/navigation/routes/routes.ts"
import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { findOrCreateTitled } from "#data/objects/byTitle.ts"
import { liveObjects } from "#data/objects/findObjects.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { whenNotesRead } from "#model/store/outlineStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { rankObjectsByTitle } from "#model/titles/nameMatching.ts"
import { openWhileMade } from "#objects/page/openAndWrite.ts"
import { openFound } from "#objects/page/pageCaret.ts"
import {
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
  CommandResults,
} from "#shared/controls/CommandList.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { KeyHint, KeyHints } from "#shared/controls/KeyHints.tsx"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { isCharacter } from "#shared/lib/pressedKey.ts"
import { usePaletteBlockHits } from "./blockHits.ts"
import { creationCommands, creationId, moreClassesId, otherClasses } from "./creationCommands.ts"
import {
  itemValues,
  PaletteBlockItem,
  PaletteCommandItem,
  PaletteObjectItem,
} from "./PaletteItems.tsx"
import { filterCommands, type PaletteCommand } from "./paletteCommands.ts"
import { closeSearchDialog, searchDialogStore } from "./searchDialogStore.ts"

/**
 * The larger number is for the empty field, where recent notes stand in two columns from the sm
 * width on: 16 notes fill 8 rows there, as many as a query shows in one column.
 */
const rankedCounts = { query: 8, recent: 16 }

interface SearchDialogProps {
  /** Returns the commands as they are at this moment. */
  readonly appCommands: () => readonly PaletteCommand[]
}

interface PaletteProps extends SearchDialogProps {
  /**
   * Takes a command that must wait until the dialog has closed. The palette can't run it itself,
   * because only the dialog learns when the focus is given back.
   */
  readonly runLater: (run: () => void) => void
}

/** Opens the note that the name will find or make once all notes are read. What is typed until then is text for it. */
const openOnceRead = (name: string): void => {
  // Waits for the notes before it ranks, as a list that is only partly read could miss an existing
  // note and make a second one. For "Gard", a note "Garden" that ranks first is opened, and only
  // without such a match does findOrCreateTitled get the name.
  const find = async () => {
    await whenNotesRead()
    const [found] = rankObjectsByTitle(liveObjects(), name, 1)
    return (found?.object ?? (await findOrCreateTitled(name))).id
  }
  // Closes before opening, and hands over the promise without awaiting it, so that the note can
  // take typed text while its id is still unknown. A failure of either step ends in a toast.
  closeSearchDialog()
  openWhileMade(name, find()).catch(toastFailure)
}

const PaletteHints = () => (
  <KeyHints>
    <KeyHint keys="↑↓">{translate("searchDialog.select")}</KeyHint>
    <KeyHint keys="↵">{translate("searchDialog.open")}</KeyHint>
    <KeyHint keys={combinationLabel("Shift+Enter")}>
      {translate("searchDialog.openInRightPanel")}
    </KeyHint>
    <KeyHint keys={combinationLabel("Mod+Enter")}>{translate("searchDialog.allResults")}</KeyHint>
    <KeyHint keys="Esc">{translate("searchDialog.close")}</KeyHint>
  </KeyHints>
)

const Palette = ({ appCommands, runLater }: PaletteProps) => {
  useLanguage()
  // Draws the palette again when objects change, since the results are read from these.
  useOutlineStore(state => state.objects)
  const [text, setText] = useState("")
  // Holds the query whose further classes were unfolded, not a flag. Typing another query
  // therefore folds them again without a reset, and null equals no query, so they begin folded.
  const [expandedFor, setExpandedFor] = useState<string | null>(null)
  // The chosen row together with the key of the result it was chosen in. The value counts only as
  // long as that key is still the current one.
  const [chosen, setChosen] = useState({ key: "", value: "" })
  /** Whether Shift was held when a row was chosen, by key or by pointer. */
  const shift = useRef(false)
  const field = useRef<HTMLInputElement>(null)
  const isOpen = useStateStore(searchDialogStore, ({ open }) => open)
  const wasOpen = useRef(isOpen)
  // The palette may be opened again while it still fades out. It then begins with an empty field.
  useLayoutEffect(() => {
    // Clears only on the change from closed to open, not on the first mount, where both values are
    // equal. As a layout effect it runs before painting, so the old text doesn't flash up.
    if (isOpen && !wasOpen.current) setText("")
    wasOpen.current = isOpen
  }, [isOpen])
  // The field keeps the spaces as typed, while ranking, commands and the comparison with a waiting
  // Enter use the trimmed text.
  const query = text.trim()
  const { hits, failure, isSearching, hurry } = usePaletteBlockHits(text)
  const ranked = rankObjectsByTitle(
    liveObjects(),
    query,
    query ? rankedCounts.query : rankedCounts.recent,
  )
  const isExpanded = expandedFor === query
  const commands = [
    ...creationCommands(query, isExpanded, () => setExpandedFor(query)),
    ...filterCommands(appCommands(), query),
  ]
  useEffect(() => {
    // The focus is set one frame after mounting. The cleanup cancels the frame if the palette goes
    // away before it.
    const frame = requestAnimationFrame(() => field.current?.focus())
    return () => cancelAnimationFrame(frame)
  }, [])

  // A choice belongs to a result. A new result begins with its first row chosen.
  const resultKey = [query, ...ranked.map(({ object }) => object.id), ...hits.map(h => h.blockId)]
  // Commands are not part of the key. Unfolding more classes changes only commands, so it doesn't
  // throw away the choice.
  const key = resultKey.join("|")
  // Follows the order in which the groups are drawn: notes, then blocks, then commands. With no
  // ranked note and a first hit in block 7 it is b:7. takeFirst has to test the lists in the same
  // order, or a waiting Enter would run another row than the one that looks chosen.
  const first =
    (ranked[0] && itemValues.object(ranked[0].object.id)) ??
    (hits[0] && itemValues.block(hits[0].blockId)) ??
    (commands[0] && itemValues.command(commands[0].id)) ??
    ""
  // If hits arrive after the user has moved to the third row, the key differs and the choice goes
  // back to the first row.
  const kept = chosen.key === key ? chosen.value : first
  const firstOther = isExpanded && otherClasses(query)[0]
  // After unfolding, the choice may still be on the row for more classes. It then moves to the
  // first of the classes that were unfolded, so the keyboard goes on from there.
  const isReplaced = firstOther && kept === itemValues.command(moreClassesId)
  const value = isReplaced ? itemValues.command(creationId(firstOther)) : kept

  const open = (objectId: string, blockId?: string) => {
    emitEvent("search.performed", { scope: "quick" })
    // The ref is read before the dialog closes and decides the target: with Shift the side panel,
    // else the block if there is one, else the note by itself.
    const isBeside = shift.current
    closeSearchDialog()
    if (isBeside) openInPanel(objectId, blockId)
    else if (blockId) navigateToObject(objectId, blockId)
    else openFound(objectId)
  }
  const seeAll = () => {
    // An empty query has no results page, so Mod+Enter does nothing then and the palette stays
    // open.
    if (!query) return
    emitEvent("search.performed", { scope: "page" })
    closeSearchDialog()
    navigateToHref(`/search${searchQuery({ q: query })}`)
  }
  const runCommand = ({ run, stay, needsCaret }: PaletteCommand) => {
    if (!stay) closeSearchDialog()
    // A command that needs the caret waits for the dialog to give the focus back. Run at once, it
    // would act while the focus is still in the palette.
    if (needsCaret) runLater(run)
    else run()
  }
  const takeFirst = () => {
    if (ranked[0]) open(ranked[0].object.id)
    else if (hits[0]) open(hits[0].objectId, hits[0].blockId)
    else if (commands[0]) runCommand(commands[0])
  }
  // While notes are being read or texts searched, the first row would make a note of what may be
  // there already.
  const isReading = useOutlineStore(({ saveState }) => saveState === "loading")
  // While notes are being read, each query is early, even with ranked rows, since a better match
  // may still come. While only texts are searched, it is early just as long as neither a note nor
  // a block was found. An empty query is never early.
  const isEarly = query !== "" && (isReading || (isSearching && !ranked.length && !hits.length))
  /** The query for which Enter was pressed too early. */
  const waitingEnter = useRef<string | null>(null)
  useEffect(() => {
    // Still early and open: the Enter goes on waiting. If the palette was closed meanwhile, the
    // code goes on and drops it.
    if (isEarly && isOpen) return
    // Only after drawing can the palette close at once, and letters reach the new note.
    if (isOpen && waitingEnter.current === query) queueMicrotask(takeFirst)
    // Forgets the Enter whether or not it was used, so it can't run a row of a later result. The
    // comparison above also ignores it if the query has changed since.
    waitingEnter.current = null
  }, [isEarly, isOpen])
  const onKeyDown = (event: KeyboardEvent) => {
    // Shift alone changes nothing. Otherwise reaching for a capital letter would cancel the
    // waiting Enter before the letter itself arrives.
    if (event.key === "Shift") return
    // The rows' onSelect gets no event, so the state of Shift is noted here. This handler runs in
    // the capture phase, before the list handles the same key.
    shift.current = event.shiftKey
    const isComposed = isComposingKey(event.nativeEvent)
    const isForAll = event.metaKey || event.ctrlKey
    // Must be read before the next line clears the ref. Each key but Shift ends the waiting, and a
    // further Enter can start it anew below.
    const wasWaiting = isEarly && waitingEnter.current === query
    waitingEnter.current = null
    // Whoever types on is writing in the note already. This letter is the first one in it.
    const isWriting = wasWaiting && !isForAll && (isComposed || isCharacter(event.key))
    // While notes are being read, the rows can't tell whether the name exists, so opening has to
    // wait for them. If only the text search is unfinished, no note matched, and the first row is
    // a command.
    if (isWriting && isReading) openOnceRead(query)
    else if (isWriting) takeFirst()
    // An Enter during composition confirms the characters of an input method and must not choose a
    // row.
    if (event.key !== "Enter" || isComposed) return
    // Only the first row is held back. A row that the user moved to was chosen on purpose and runs
    // at once.
    const isWaiting = isEarly && value === first
    if (!isForAll && !isWaiting) return
    event.preventDefault()
    // Keeps the Enter from the list below, which would otherwise also select the chosen row.
    event.stopPropagation()
    if (isForAll) seeAll()
    else {
      waitingEnter.current = query
      hurry()
    }
  }

  const columns = query
    ? undefined
    : "**:[[cmdk-group-items]]:grid **:[[cmdk-group-items]]:grid-cols-1 **:[[cmdk-group-items]]:sm:grid-cols-2"

  return (
    <CommandList
      data-search=""
      shouldFilter={false}
      // Otherwise Ctrl+K would move the choice instead of closing the palette.
      vimBindings={false}
      label={translate("appSidebar.search")}
      value={value}
      onValueChange={next => setChosen({ key, value: next })}
      onKeyDownCapture={onKeyDown}
      onPointerDownCapture={event => {
        // A pointer has no key event to read Shift from. Pressing comes before the click that
        // selects, so open finds the right value, and a value left by an earlier key is
        // overwritten.
        shift.current = event.shiftKey
      }}
    >
      <CommandInput
        ref={field}
        size="lg"
        value={text}
        onValueChange={setText}
        aria-label={translate("appSidebar.search")}
        placeholder={translate("searchDialog.searchObjectsBlocksCommands")}
      />
      <CommandResults className="max-h-[min(520px,60vh)]">
        <CommandEmpty>{translate(failure ?? "searchDialog.noResults")}</CommandEmpty>
        {ranked.length > 0 && (
          <CommandGroup
            heading={translate(query ? "objectTable.objects" : "appSidebar.recentlyUpdated")}
            className={columns}
          >
            {ranked.map(found => (
              <PaletteObjectItem
                key={found.object.id}
                found={found}
                query={query}
                onSelect={() => open(found.object.id)}
              />
            ))}
            {!query && (
              <CommandItem
                value="recent:all"
                data-search-all-recent=""
                className="col-span-full text-muted-foreground"
                onSelect={() => {
                  closeSearchDialog()
                  navigateToHref("/notes?v=recent")
                }}
              >
                {translate("searchDialog.allRecent")}
              </CommandItem>
            )}
          </CommandGroup>
        )}
        {hits.length > 0 && (
          <CommandGroup heading={translate("searchDialog.blocks")}>
            {hits.map(hit => (
              <PaletteBlockItem
                key={hit.blockId}
                hit={hit}
                query={query}
                onSelect={() => open(hit.objectId, hit.blockId)}
              />
            ))}
          </CommandGroup>
        )}
        {query && (ranked.length > 0 || hits.length > 0) && (
          <CommandItem
            value="all-results"
            data-search-all=""
            onSelect={seeAll}
            hint={hasCoarsePointerOnly() ? null : combinationLabel("Mod+Enter")}
          >
            <Search aria-hidden />
            {translate("searchDialog.seeAllResults")}
          </CommandItem>
        )}
        {commands.length > 0 && (
          <CommandGroup heading={translate("searchDialog.commands")} className={columns}>
            {commands.map(command => (
              <PaletteCommandItem
                key={command.id}
                command={command}
                query={query}
                onSelect={() => runCommand(command)}
              />
            ))}
          </CommandGroup>
        )}
      </CommandResults>
      <PaletteHints />
    </CommandList>
  )
}

export const SearchDialog = ({ appCommands }: SearchDialogProps) => {
  const isOpen = useStateStore(searchDialogStore, ({ open }) => open)
  const waiting = useRef<(() => void) | null>(null)
  // Runs the stored command once the dialog gives up the focus. Emptying the ref afterwards keeps
  // the next closing from running it again. Without a stored command nothing happens.
  const runWaiting = () => {
    waiting.current?.()
    waiting.current = null
  }
  // Closing by the dialog itself, such as with Escape, is written to the store too, because the
  // palette reads from there whether it is open.
  return (
    <Dialog open={isOpen} onOpenChange={open => searchDialogStore.setState({ open })}>
      <DialogContent
        plain
        place="top"
        className="max-w-160!"
        title={translate("appSidebar.search")}
        description={translate("searchDialog.searchObjectsBlocksAndCommands")}
        onCloseAutoFocus={runWaiting}
      >
        <Palette
          appCommands={appCommands}
          runLater={run => {
            // There is room for one command. A later one replaces one that has not run yet.
            waiting.current = run
          }}
        />
      </DialogContent>
    </Dialog>
  )
}
