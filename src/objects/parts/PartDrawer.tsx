/** The parts of a note besides its notes, in drawers above and below them. */
import { ChevronRight, Plus } from "lucide-react"
import { type MouseEvent, type ReactNode, useMemo } from "react"
import { useNoteLayout } from "#data/objects/noteLayouts.ts"
import { editorPrefsStore } from "#data/prefs/editorPrefs.ts"
import { partSkeleton } from "#data/rows/definitionStores.ts"
import {
  type Block,
  type BlockSpec,
  type BlockTree,
  type ObjectPart,
  treeKey,
} from "#model/blocks/block.ts"
import { specsFromTree } from "#model/blocks/blockSpecs.ts"
import { summarizeOutline, treeHasContent } from "#model/blocks/bodyContent.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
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
import { partIcons, partLabel } from "#outline/pane/PartLabels.tsx"
import {
  isPartCollapsed,
  partDrawerKey,
  partDrawerState,
  togglePartDrawer,
  usePartDrawerMount,
} from "#outline/state/partDrawers.ts"
import "./partDrawer.css"

const nodeText = (node: InlineNode): string => {
  if (node.type === "text") return node.text
  if (node.type === "hardBreak") return " "
  if (node.type !== "wikiLink") return "…"
  return node.attrs.label || (outlineStore.getState().objects.get(node.attrs.id)?.title ?? "")
}

const blockText = ({ content }: Block): string => content.map(nodeText).join("")

/** To compare by: a link counts also when its note is gone and has no title any more. */
const textsOf = (specs: readonly BlockSpec[]): string[] =>
  specs.flatMap(spec => [contentPlainText(spec.content), ...textsOf(spec.children ?? [])])

/** Headings alone are no content, but those that a new part doesn't come with must be seen. */
const isBegun = (tree: BlockTree | undefined, part: PartDrawerProps["part"]): boolean => {
  if (!tree || treeHasContent(tree)) return tree !== undefined
  const given = textsOf([...partTemplates[part], ...partSkeleton(part)])
  const texts = textsOf(specsFromTree(tree, childrenOf(tree, null)))
  return texts.some(text => text.trim() !== "" && !given.includes(text))
}

/** What the first lines of a closed drawer say. */
const PartSummary = ({ tree }: { readonly tree: BlockTree | undefined }) => {
  const lines = useMemo(() => summarizeOutline(tree, blockText), [tree])
  return lines.map(({ label, text }, index) => (
    <span key={`${index}:${label}`} className="flex gap-2 ps-5.5 text-muted-foreground">
      {label && <span className="w-13 flex-none truncate font-medium">{label}</span>}
      <span className="min-w-0 truncate">{text}</span>
    </span>
  ))
}

interface PartDrawerProps {
  /** The pane that the page is shown in. */
  readonly host: string
  readonly objectId: string
  readonly part: Exclude<ObjectPart, "notes">
}

export const PartDrawer = (props: PartDrawerProps) => {
  // Before the note is read nobody knows what its parts hold.
  const isShown = useOutlineStore(({ objects, trees }) => {
    const object = objects.get(props.objectId)
    return object !== undefined && hasParts(object.objectClassId) && trees.has(props.objectId)
  })
  return isShown ? <Drawer {...props} /> : null
}

const Drawer = ({ host, objectId, part }: PartDrawerProps): ReactNode => {
  const key = partDrawerKey(host, objectId, part)
  const pane = partPaneKey(host, part)
  const tree = useOutlineStore(({ trees }) => trees.get(treeKey(objectId, part)))
  const isWritten = useMemo(() => isBegun(tree, part), [tree, part])
  const hasCaret = useOutlineStore(
    ({ editing, selection }) => editing?.pane === pane || selection?.pane === pane,
  )
  const drawers = useStateStore(partDrawerState, state => state)
  const agencyCollapsed = useStateStore(editorPrefsStore, prefs => prefs.agencyCollapsed)
  const layout = useNoteLayout(objectId)
  usePartDrawerMount(key)

  const label = partLabel(part)
  const Icon = partIcons[part]
  if (!isWritten && !drawers.started.has(key) && !hasCaret) {
    if (layout === "document") return null
    return (
      <div data-part-drawer={part} data-part-empty="" className="part-start">
        <button
          type="button"
          aria-label={translate("parts.start", { v0: label })}
          className="part-button"
          onClick={event => void openPartAndEdit(host, objectId, part, event.currentTarget)}
        >
          <span className="part-name">
            <Plus aria-hidden />
            <Icon aria-hidden />
            {label}
          </span>
        </button>
      </div>
    )
  }
  const isOpen = !isPartCollapsed(drawers, agencyCollapsed, key, part)
  /** By a double click on the start button, which stood here a moment ago. */
  const isPressedAgain = ({ detail }: MouseEvent) => detail > 1 && isOpen && hasCaret
  return (
    <section aria-label={label} data-part-drawer={part} data-surface="" className="part-drawer">
      <button
        type="button"
        aria-expanded={isOpen}
        aria-label={translate(isOpen ? "parts.collapse" : "parts.expand", { v0: label })}
        className="part-button"
        onMouseDown={event => isPressedAgain(event) && event.preventDefault()}
        onClick={event => {
          if (!isPressedAgain(event)) togglePartDrawer(host, objectId, part, !isOpen)
        }}
      >
        <span className="part-name font-medium">
          <ChevronRight aria-hidden />
          <Icon aria-hidden />
          {label}
        </span>
        {!isOpen && <PartSummary tree={tree} />}
      </button>
      {isOpen && <OutlinePane pane={pane} objectId={objectId} part={part} nested />}
    </section>
  )
}
