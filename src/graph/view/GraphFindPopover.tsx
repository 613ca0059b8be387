/*
 * Finds notes of the drawn graph by title and hands the chosen one back to the caller. Typing
 * ranks the nodes, a row calls onPick, and its extra button calls onOpen if the caller gave one.
 * Both callbacks are wrapped so that the popover is told to close and remembers that something was
 * picked. That memory decides where the focus goes afterwards: into the graph after a pick,
 * otherwise wherever the popover puts it.
 */
import { Search, SquareArrowOutUpRight } from "lucide-react"
import { useMemo, useRef, useState } from "react"
import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import type { ClickKeys } from "#core/navigation/links/linkClicks.tsx"
import { plainClick } from "#core/navigation/links/textLinks.ts"
import { plainKey, plainTextFinder, plainTextRank } from "#model/find/searchTerms.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import {
  CommandEmpty,
  CommandInput,
  CommandItem,
  CommandList,
  CommandResults,
} from "#shared/controls/CommandList.tsx"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { GraphToolbarPopover } from "./GraphToolbarPopover.tsx"

/**
 * The notes whose titles have the words of the query. Equal titles come first, then those that begin
 * with the query and those that contain it.
 */
export const rankGraphMatches = <Node extends { readonly title: string }>(
  nodes: readonly Node[],
  query: string,
  limit = 20,
): Node[] => {
  // Without words there is nothing to rank, so a blank query gives no rows instead of the first
  // twenty notes.
  if (!query.trim()) return []
  const isFound = plainTextFinder(query)
  // A lower rank comes first, and the shorter title wins a tie: for "plan", "Plans" with 5 letters
  // precedes "Planning" with 8. The limit is applied after sorting, or good matches late in the
  // list would be lost.
  const rank = plainTextRank(query)
  return nodes
    .map(node => ({ node, title: plainKey(node.title) }))
    .filter(({ title }) => isFound(title))
    .sort((a, b) => rank(a.title) - rank(b.title) || a.title.length - b.title.length)
    .slice(0, limit)
    .map(({ node }) => node)
}

interface GraphFindPopoverProps {
  readonly host: HTMLElement | null
  readonly nodes: readonly ObjectRecord[]
  /** Shows the note in the graph. */
  readonly onPick: (id: string, keys: ClickKeys) => void
  /** Opens the note. Absent if picking does that already. */
  readonly onOpen?: ((id: string, keys: ClickKeys) => void) | undefined
}

const FindList = ({
  nodes,
  onPick,
  onOpen,
}: Pick<GraphFindPopoverProps, "nodes" | "onPick" | "onOpen">) => {
  const [query, setQuery] = useState("")
  const matches = useMemo(() => rankGraphMatches(nodes, query), [nodes, query])
  // The list reports which row was chosen, but not with which keys.
  const keys = useRef(plainClick)
  return (
    <CommandList
      label={translate("graphView.findAnObjectInTheGraph")}
      shouldFilter={false}
      onClickCapture={event => {
        // The capture phase runs before the row's own handlers, so onSelect already finds the keys
        // of this very click.
        keys.current = event
      }}
      onKeyDownCapture={event => {
        // A row chosen from the keyboard has no click, so the key event supplies the modifiers.
        keys.current = event
      }}
    >
      <CommandInput
        autoFocus
        value={query}
        onValueChange={setQuery}
        placeholder={translate("graphView.findAnObjectInTheGraph2")}
        aria-label={translate("graphView.findAnObjectInTheGraph")}
      />
      {query.trim() && (
        <CommandResults>
          <CommandEmpty>{translate("graphView.noMatchingObjectsInThisGraph")}</CommandEmpty>
          {matches.map(node => (
            <CommandItem
              key={node.id}
              value={node.id}
              title={node.title}
              onSelect={() => onPick(node.id, keys.current)}
            >
              <ObjectIcon
                object={node}
                classId={node.objectClassId}
                className={classIconColor(node.objectClassId)}
              />
              <span className="min-w-0 flex-1 truncate">{node.title}</span>
              {onOpen && (
                <button
                  type="button"
                  tabIndex={-1}
                  title={translate("searchDialog.open")}
                  aria-label={translate("tableOfContents.openValue", { v0: node.title })}
                  className="-me-1 grid size-6 flex-none place-items-center rounded-sm text-muted-foreground hover:bg-foreground/9 touch:size-9"
                  onClick={event => {
                    // Keeps the click from reaching the row, which would pick the note as well.
                    event.stopPropagation()
                    onOpen(node.id, event)
                  }}
                  onAuxClick={event => {
                    // Button 1 is the middle one; a right click also arrives here and must do
                    // nothing.
                    if (event.button !== 1) return
                    event.preventDefault()
                    onOpen(node.id, event)
                  }}
                >
                  <SquareArrowOutUpRight aria-hidden className="size-3.5" />
                </button>
              )}
            </CommandItem>
          ))}
        </CommandResults>
      )}
    </CommandList>
  )
}

export const GraphFindPopover = ({ host, onPick, onOpen, nodes }: GraphFindPopoverProps) => {
  const [findOpen, setFindOpen] = useState(false)
  const hasPicked = useRef(false)
  const closing = (run: GraphFindPopoverProps["onPick"]) => (id: string, keys: ClickKeys) => {
    // Set before the close, because goOnInGraph reads it when the popover gives up the focus.
    hasPicked.current = true
    setFindOpen(false)
    run(id, keys)
  }
  /** Gives the focus to the graph, where Escape releases the note again. */
  const goOnInGraph = (event: Event) => {
    // Closing without a pick leaves the popover's own focus handling in place.
    if (!hasPicked.current) return
    // Reset at once, so that a later close without a pick isn't taken for one.
    hasPicked.current = false
    event.preventDefault()
    host?.querySelector<HTMLElement>("[role=application]")?.focus({ preventScroll: true })
  }
  return (
    <GraphToolbarPopover
      host={host}
      label={translate("graphView.find")}
      icon={Search}
      open={findOpen}
      onOpenChange={setFindOpen}
      onCloseAutoFocus={goOnInGraph}
      className="w-76 p-0!"
    >
      <FindList nodes={nodes} onPick={closing(onPick)} onOpen={onOpen && closing(onOpen)} />
    </GraphToolbarPopover>
  )
}
