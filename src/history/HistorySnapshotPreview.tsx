/*
 * Draws an earlier version of a note as read-only lines and marks what differs from the present.
 * The snapshot's flat blocks become one tree for each part, which is rendered recursively, while
 * the ids of changed blocks are worked out against the live outline. Each line carries its block
 * id in the document, and the copy handler reads these ids back from the selection. That way a
 * copy of several lines puts blocks on the clipboard instead of plain page text.
 */
import { type ClipboardEvent, type ReactNode, useMemo } from "react"
import { markdownLookups } from "#data/objects/findObjects.ts"
import { writeBlocksToClipboard } from "#editor/content/blockClipboard.ts"
import { InlineContentView } from "#editor/view/InlineContentView.tsx"
import { kindCaps, kindHolds } from "#model/blocks/blockKinds.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { translate } from "#model/i18n/translate.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { partLabel } from "#outline/state/partDrawers.ts"
import { classNames } from "#shared/lib/classNames.ts"
import {
  buildPartTrees,
  changedBlockIds,
  copyPastBlocks,
  type HistorySnapshot,
  kindLabel,
  type PastNode,
  presentBlocks,
} from "./historySnapshot.ts"

const glyphOf = (kind: string): string => {
  if (kind === "todo") return "☐"
  if (kind === "done") return "☑"
  // The kind's capabilities decide the rest: kinds that hold nothing and section headings get no
  // glyph, and others a bullet. A block without a kind gets the bullet too.
  const { holds, sectionHeading } = kindCaps(kind)
  return holds === "nothing" || sectionHeading ? "" : "•"
}

const looks: Readonly<Record<string, string>> = {
  h1: "text-lg/7 font-semibold",
  h2: "text-lg/7 font-semibold",
  h3: "text-base/6 font-semibold",
  h4: "font-semibold",
  quote: "border-s-2 border-border ps-2.5 text-muted-foreground",
  code: "font-mono text-compact",
  done: "text-muted-foreground line-through",
}

interface PastBlockLineProps {
  /**
   * Goes into the attribute by which a copy finds its lines. Without an id the attribute is
   * absent, as in the list of lines that a restore removes.
   */
  readonly id?: string
  readonly content: InlineContent
  readonly kind?: string | undefined
  readonly isChanged?: boolean
}

/** A block of an earlier version, drawn in a simple way. */
export const PastBlockLine = ({
  id,
  content,
  kind = "",
  isChanged = false,
}: PastBlockLineProps) => {
  const label = kindLabel(kind)
  // False only for a labelled kind without content. Such a block shows its label alone, one with
  // content shows "label · text", and one without a label just its text. The separator depends on
  // this value.
  const text: ReactNode = (!label || content.length > 0) && <InlineContentView content={content} />
  return (
    <div className="flex gap-2">
      <span aria-hidden className="w-4 flex-none text-center text-muted-foreground select-none">
        {glyphOf(kind)}
      </span>
      <div
        data-past-block={id}
        data-history-changed={isChanged ? "" : undefined}
        className={classNames(
          "min-w-0 flex-1 [overflow-wrap:anywhere] whitespace-pre-wrap",
          looks[kind],
          isChanged && "-mx-1 rounded-sm bg-warning/14 px-1",
        )}
      >
        {label && (
          <span className="text-muted-foreground">
            {translate(label)}
            {text && " · "}
          </span>
        )}
        {kindHolds(kind, "nothing") ? <hr className="my-2.5 border-border" /> : text}
      </div>
    </div>
  )
}

interface LinesProps {
  readonly nodes: readonly PastNode[]
  readonly changed: ReadonlySet<string>
}

/**
 * Children are drawn beside their parent's line and not inside it. The selection code relies on
 * this: text selected in a child doesn't count for the parent.
 */
const Lines = ({ nodes, changed }: LinesProps) => (
  <ul className="grid grid-cols-1 gap-1">
    {nodes.map(({ block, children }) => (
      <li key={block.id}>
        <PastBlockLine {...block} isChanged={changed.has(block.id)} />
        {children.length > 0 && (
          <div className="mt-1 ps-6">
            <Lines nodes={children} changed={changed} />
          </div>
        )}
      </li>
    ))}
  </ul>
)

/** The ids of the blocks in which some text is selected. */
const selectedBlocks = (preview: Element): ReadonlySet<string> => {
  const selection = getSelection()
  // Without a selection the range is null, every line is skipped and the result is empty.
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null
  const ids = new Set<string>()
  for (const line of preview.querySelectorAll<HTMLElement>("[data-past-block]")) {
    if (!range?.intersectsNode(line)) continue
    // Starts as the whole line and is cut down at whichever end of the selection lies inside it. A
    // line in the middle of the selection keeps its full text.
    const text = document.createRange()
    text.selectNodeContents(line)
    if (line.contains(range.startContainer)) text.setStart(range.startContainer, range.startOffset)
    if (line.contains(range.endContainer)) text.setEnd(range.endContainer, range.endOffset)
    // A selection can touch a line without covering any of its text. Dragging from behind the last
    // letter of "Buy" to the end of the next line leaves "" for "Buy", so only the next line
    // counts. Lines without text never count.
    if (String(text)) ids.add(line.dataset.pastBlock!)
  }
  return ids
}

interface HistorySnapshotPreviewProps {
  readonly objectId: string
  readonly snapshot: HistorySnapshot
}

/** An earlier version of a note. Blocks that have changed since are marked. */
export const HistorySnapshotPreview = ({ objectId, snapshot }: HistorySnapshotPreviewProps) => {
  const presentTitle = useOutlineStore(({ objects }) => objects.get(objectId)?.title ?? "")
  const trees = useOutlineStore(state => state.trees)
  const parts = useMemo(() => buildPartTrees(snapshot.blocks), [snapshot])
  // Depends on the live trees, so the marks follow edits made while the preview is shown.
  const changed = useMemo(
    () => changedBlockIds(snapshot.blocks, presentBlocks({ trees }, objectId)),
    [snapshot, trees, objectId],
  )
  // A snapshot without a title borrows the present one and therefore isn't marked as renamed.
  const title = snapshot.title ?? presentTitle
  const isRenamed = title !== presentTitle
  /** Several lines are copied as blocks, so that a paste brings them back as they were. */
  const copyLines = (event: ClipboardEvent) => {
    const chosen = selectedBlocks(event.currentTarget)
    // For part of a single line, or for none, the browser's own copy goes ahead and takes just the
    // selected text.
    if (chosen.size < 2) return
    // The trees of all parts are joined, because a selection can reach from one part into the
    // next.
    const blocks = copyPastBlocks([...parts.values()].flat(), chosen)
    writeBlocksToClipboard(event.clipboardData, blocks, markdownLookups)
    // Without this the browser would put its own copy of the selection on the clipboard in place
    // of the blocks.
    event.preventDefault()
  }
  return (
    <article data-history-preview="" className="text-[15px]/6" onCopy={copyLines}>
      <h3 className="mb-3 text-xl/7 font-[650] [overflow-wrap:anywhere]">
        <span
          data-history-changed={isRenamed ? "" : undefined}
          className={classNames(isRenamed && "-mx-1 rounded-sm bg-warning/14 px-1")}
        >
          {title}
        </span>
      </h3>
      {parts.size === 0 && (
        <p className="text-muted-foreground">{translate("history.emptyNote")}</p>
      )}
      {Array.from(parts, ([part, nodes]) => (
        <section key={part}>
          {part !== "notes" && (
            <h4 className="mt-5 mb-1.5 text-xs font-medium text-muted-foreground">
              {partLabel(part)}
            </h4>
          )}
          <Lines nodes={nodes} changed={changed} />
        </section>
      ))}
    </article>
  )
}
