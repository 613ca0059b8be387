/** The other parts of a note, in drawers above and below the notes. */
import { ChevronRight, Plus } from "lucide-react"
import { type MouseEvent as ReactMouseEvent, type ReactNode, useId, useMemo } from "react"
import { partSkeleton } from "#data/objects/definitionStores.ts"
import { useNoteLayout } from "#data/objects/noteLayouts.ts"
import { editorPrefsStore } from "#data/prefs/editorPrefs.ts"
import {
  type Block,
  type BlockSpec,
  type BlockTree,
  type ObjectPart,
  treeKey,
} from "#model/blocks/block.ts"
import { specsFromTree } from "#model/blocks/blockSpecs.ts"
import { childrenOf, summarizeOutline, treeHasContent } from "#model/blocks/treeReading.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import type { InlineNode } from "#model/content/inlineContent.ts"
import { translate } from "#model/i18n/translate.ts"
import { hasParts } from "#model/objects/classRegistry.ts"
import { partTemplates } from "#model/objects/templateKeys.ts"
import { partPaneKey } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { openPartAndEdit } from "#outline/commands/partPanes.ts"
import { OutlinePane } from "#outline/pane/OutlinePane.tsx"
import {
  isPartCollapsed,
  partDrawerKey,
  partDrawerState,
  partIcons,
  partLabel,
  togglePartDrawer,
  usePartDrawerMount,
} from "#outline/state/partDrawers.ts"
import "./partDrawer.css"

/**
 * Plain text of one inline node for the closed drawer's summary. A link shows its own label, or
 * else the present title of its note, or nothing if that note isn't in the store. Other kinds of
 * nodes become an ellipsis, so that the reader sees that something is there.
 */
const nodeText = (node: InlineNode): string => {
  if (node.type === "text") return node.text
  if (node.type === "hardBreak") return " "
  if (node.type !== "wikiLink") return "…"
  return node.attrs.label || (outlineStore.getState().objects.get(node.attrs.id)?.title ?? "")
}

const blockText = ({ content }: Block): string => content.map(nodeText).join("")

/** The texts of all blocks, for comparing. Links count even if their note no longer exists. */
const textsOf = (specs: readonly BlockSpec[]): string[] =>
  specs.flatMap(spec => [contentPlainText(spec.content), ...textsOf(spec.children ?? [])])

/**
 * Whether the part has anything to show. Headings alone don't count, unless they differ from those
 * of a new part.
 */
const isBegun = (tree: BlockTree | undefined, part: PartDrawerProps["part"]): boolean => {
  // A missing tree is not begun, and one with content is. Only a tree without content goes on to
  // the comparison of headings below.
  if (!tree || treeHasContent(tree)) return tree !== undefined
  // Both the built-in template and the skeleton count as given. If they hold "Plan", a tree with
  // "Plan" and an empty block is not begun, while renaming the heading to "Route" makes it begun.
  const given = textsOf([...partTemplates[part], ...partSkeleton(part)])
  const texts = textsOf(specsFromTree(tree, childrenOf(tree, null)))
  return texts.some(text => text.trim() !== "" && !given.includes(text))
}

/** The first lines of a closed drawer. */
const PartSummary = ({ tree }: { readonly tree: BlockTree | undefined }) => {
  // Summarizing walks the outline, so it is repeated only when the tree is another object, not at
  // each drawing of the drawer.
  const lines = useMemo(() => summarizeOutline(tree, blockText), [tree])
  return lines.map(({ label, text }, index) => (
    <span key={`${index}:${label}`} className="flex gap-2 ps-5.5 text-muted-foreground">
      {label && <span className="w-13 flex-none truncate font-medium">{label}</span>}
      <span className="min-w-0 truncate">{text}</span>
    </span>
  ))
}

/** Explains the purpose of a part that is still empty. */
const PartHint = ({
  id,
  part,
}: {
  readonly id: string
  readonly part: PartDrawerProps["part"]
}) => (
  // Drawn by CSS, so that the hint isn't part of the button's name, which must begin with the
  // visible label.
  <span
    id={id}
    data-hint={translate(`parts.${part}Hint`)}
    className="min-w-0 truncate text-muted-foreground before:content-[attr(data-hint)]"
  />
)

/**
 * Limits within which a second press counts as part of the same double click.
 */
const doublePress = { withinMs: 500, withinPx: 8 }

/**
 * Ignores the second press of a double click, which would be on the line that has moved below the
 * pointer.
 */
const ignoreSecondPress = ({ clientX, clientY, detail }: ReactMouseEvent): void => {
  // A key has opened the drawer.
  if (detail === 0) return
  // A press elsewhere must still work during this time. After a click at (100, 200), one at (103,
  // 204) is 5 pixels away and is swallowed, but one at (106, 208) is 10 away and gets through.
  const ignore = (event: MouseEvent) => {
    const distance = Math.hypot(event.clientX - clientX, event.clientY - clientY)
    if (distance > doublePress.withinPx) return
    event.preventDefault()
    event.stopPropagation()
  }
  // The timeout removes all four listeners together, so nothing has to be cleaned up, even if the
  // button is gone by then.
  const signal = AbortSignal.timeout(doublePress.withinMs)
  // One press sends several events, and handlers may listen to any of them, so each kind is
  // stopped. Capturing on the window comes before handlers on elements further down. The click
  // that is being handled now has already passed that phase and isn't affected.
  for (const type of ["pointerdown", "mousedown", "click", "dblclick"] as const) {
    addEventListener(type, ignore, { capture: true, signal })
  }
}

interface PartDrawerProps {
  /** The pane of the page. */
  readonly host: string
  readonly objectId: string
  /**
   * The notes themselves are the page's main text and have no drawer.
   */
  readonly part: Exclude<ObjectPart, "notes">
}

/**
 * Decides only whether there is a drawer at all. The hooks of `Drawer` therefore run, and its
 * mount is registered, only for a loaded note whose class has parts.
 */
export const PartDrawer = (props: PartDrawerProps) => {
  // Parts are only known once the note is loaded.
  const isShown = useOutlineStore(({ objects, trees }) => {
    const object = objects.get(props.objectId)
    return object !== undefined && hasParts(object.objectClassId) && trees.has(props.objectId)
  })
  return isShown ? <Drawer {...props} /> : null
}

const Drawer = ({ host, objectId, part }: PartDrawerProps): ReactNode => {
  // The drawer's key includes the note, so that open and closed are kept for each note. The pane's
  // key names only the host and the part.
  const key = partDrawerKey(host, objectId, part)
  const pane = partPaneKey(host, part)
  const tree = useOutlineStore(({ trees }) => trees.get(treeKey(objectId, part)))
  const isWritten = useMemo(() => isBegun(tree, part), [tree, part])
  // A caret or selection in the part keeps the full drawer. Otherwise, deleting the last text of a
  // part that isn't marked as started would replace the outline with the start button while the
  // user is still writing in it.
  const hasCaret = useOutlineStore(
    ({ editing, selection }) => editing?.pane === pane || selection?.pane === pane,
  )
  const drawers = useStateStore(partDrawerState, state => state)
  const agencyCollapsed = useStateStore(editorPrefsStore, prefs => prefs.agencyCollapsed)
  const layout = useNoteLayout(objectId)
  const hintId = useId()
  usePartDrawerMount(key)

  const label = partLabel(part)
  const Icon = partIcons[part]
  // False once something is written. Until then both forms of the drawer show the hint, and their
  // buttons refer to it by `hintId`.
  const hint = !isWritten && <PartHint id={hintId} part={part} />
  // The small start button stands for a part that has no text of its own, wasn't started and has
  // no caret. One of these is enough to get the full drawer.
  if (!isWritten && !drawers.started.has(key) && !hasCaret) {
    // The document layout leaves out the invitation to start a part, but a part that is begun,
    // started or being edited still appears there.
    if (layout === "document") return null
    return (
      <div data-part-drawer={part} data-part-empty="" className="part-start">
        <button
          type="button"
          aria-label={translate("parts.start", { v0: label })}
          aria-describedby={hintId}
          className="part-button"
          onClick={event => {
            // Opening the part changes what lies under the pointer, so the second half of a double
            // click has to be caught from here on.
            ignoreSecondPress(event)
            void openPartAndEdit(host, objectId, part)
          }}
        >
          <span className="part-name">
            <Plus aria-hidden />
            <Icon aria-hidden />
            {label}
            {hint}
          </span>
        </button>
      </div>
    )
  }
  // Follows from the drawer's own state and the user's preference. The outline is mounted only
  // while open, and the summary is drawn only while closed.
  const isOpen = !isPartCollapsed(drawers, agencyCollapsed, key, part)
  return (
    <section aria-label={label} data-part-drawer={part} data-surface="" className="part-drawer">
      <button
        type="button"
        aria-expanded={isOpen}
        aria-label={translate(isOpen ? "parts.collapse" : "parts.expand", { v0: label })}
        aria-describedby={isWritten ? undefined : hintId}
        className="part-button"
        onClick={() => togglePartDrawer(host, objectId, part, !isOpen)}
      >
        <span className="part-name">
          <ChevronRight aria-hidden />
          <Icon aria-hidden />
          <span className="font-medium">{label}</span>
          {hint}
        </span>
        {!isOpen && <PartSummary tree={tree} />}
      </button>
      {isOpen && <OutlinePane pane={pane} objectId={objectId} part={part} nested />}
    </section>
  )
}
