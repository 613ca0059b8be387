/** The structure of a note beside its text, as an outline or a mind map. It also serves for presentations. */
import { ListTree, type LucideIcon, Network } from "lucide-react"
import {
  type KeyboardEvent,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react"
import { objectPath } from "#core/navigation/links/linkForms.ts"
import {
  onKnowledgeTreeRequest,
  type TreeForm,
  takeKnowledgeTreeMode,
  treeFormPref,
  treeLevelPref,
} from "#core/navigation/notes/viewPreferences.ts"
import { getRouter, navigateToObject } from "#core/navigation/routes/router.ts"
import { closePanelOnPhoneWeb } from "#core/navigation/tabs/panel.ts"
import { markdownLookups } from "#data/objects/findObjects.ts"
import { setPref, usePref } from "#data/prefs/preference.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { joinItems } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import type { CaretSnapshot } from "#model/store/outlineState.ts"
import { resumeWriting, setSelection } from "#model/store/outlineStore.ts"
import { keepCaret } from "#model/store/places.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { revealBlockInPane } from "#outline/commands/revealBlock.ts"
import { useMissingText } from "#outline/pane/OfflineMarks.tsx"
import { EmptyState, SkeletonLines } from "#shared/controls/Placeholders.tsx"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { announce } from "#shared/lib/announce.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { pressedKey } from "#shared/lib/pressedKey.ts"
import { FullscreenButton } from "../view/FullscreenButton.tsx"
import { useFullscreen } from "../view/useFullscreen.ts"
import {
  buildNoteTree,
  defaultTreeLevel,
  type Folded,
  foldToLevel,
  type ShownTree,
  type TreeNode,
  treeNodes,
  treeToMarkdown,
} from "./noteTree.ts"
import { mindMapToPng, TreeDownloadMenu } from "./TreeDownloadMenu.tsx"
import { TreeMindMap } from "./TreeMindMap.tsx"
import { TreeOutline } from "./TreeOutline.tsx"
import {
  moveTreeSelection,
  resolveTreeSelection,
  stepTreeIn,
  stepTreeOut,
  stepTreePage,
  type TreeStep,
  toggleTreeBranchFold,
  toggleTreeNode,
  treeEdgeNode,
  treePathTo,
} from "./treeSteps.ts"
import "./tree.css"

/** The nodes that the user has folded or unfolded. All others follow the level. */
interface FoldOverride {
  /**
   * Note and level for which the user folded. Under another key the override is ignored but not
   * deleted, so it applies again on return if nothing was folded in between.
   */
  readonly key: string
  /**
   * The complete set of folded ids at that time, not just the changes.
   */
  readonly folded: Folded
  /**
   * The ids that the tree had at that time. A heading written later isn't among them and follows
   * the level.
   */
  readonly known: ReadonlySet<string>
}

/** An option with an icon instead of a text, so that all tools fit into one row of the panel. */
const formOption = <Form extends string>(value: Form, label: MessageKey, Icon: LucideIcon) => ({
  value,
  label: <Icon aria-hidden className="size-3.5" />,
  title: translate(label),
  ariaLabel: translate(label),
})

/**
 * In the order of the buttons. 0 stands for all levels, and the digit keys use the same numbers.
 */
const levels = [1, 2, 3, 4, 0] as const

type Level = (typeof levels)[number]

/**
 * Computes the next selection and folding from the shown tree and the selected id, without
 * changing anything itself.
 */
type Step = (tree: ShownTree, id: string, form: TreeForm) => TreeStep

const moveBy =
  (direction: 1 | -1): Step =>
  (tree, id, form) =>
    moveTreeSelection(tree, id, direction, form)

/**
 * Hands back the same folded set, which apply recognises as unchanged.
 */
const toEdge =
  (edge: "first" | "last"): Step =>
  tree => ({ selected: treeEdgeNode(tree, edge), folded: tree.folded })

/** The steps that keys take from the selected node. */
const steps: Readonly<Partial<Record<string, Step>>> = {
  ArrowDown: moveBy(1),
  KeyJ: moveBy(1),
  ArrowUp: moveBy(-1),
  KeyK: moveBy(-1),
  ArrowRight: stepTreeIn,
  ArrowLeft: stepTreeOut,
  Space: toggleTreeNode,
  "Shift+Space": toggleTreeBranchFold,
  PageDown: (tree, id) => stepTreePage(tree, id, 1),
  PageUp: (tree, id) => stepTreePage(tree, id, -1),
  Home: toEdge("first"),
  End: toEdge("last"),
}

/**
 * Goes from the stored blocks to the visible tree in three stages: the whole tree of the note, its
 * reduction to a level, and on top of that what the user folded by hand.
 */
const useShownTree = (objectId: string) => {
  // Not read in the memo below, but listed there: labels such as that of an empty heading are
  // translated while the tree is built, so another language needs a new tree.
  const language = useLanguage()
  const objects = useOutlineStore(state => state.objects)
  const blocks = useOutlineStore(({ trees }) => trees.get(objectId))
  // A copy for this view. It is read from the preference once, at the first render.
  const [level, setLevel] = useState(treeLevelPref.read)
  const [foldOverride, setFoldOverride] = useState<FoldOverride | null>(null)
  const object = objects.get(objectId)
  const missingText = useMissingText(objectId)
  const tree = useMemo(
    () => (object && blocks && !missingText ? buildNoteTree(object, blocks, objects) : null),
    [object, blocks, missingText, objects, language],
  )
  // Without a chosen level each note gets its own default, which isn't saved. A note of 60 nodes
  // may open at level 2, while one of 10 nodes opens in full.
  const shownLevel = (level ?? (tree ? defaultTreeLevel(tree) : 0)) as Level
  const key = `${objectId}:${shownLevel}`
  const shown = useMemo((): ShownTree | null => {
    if (!tree) return null
    const display = foldToLevel(tree, shownLevel)
    if (foldOverride?.key !== key) return display
    // Suppose the override knows a and b and has a folded, and c was added since. Then a is
    // folded, b is open, and c does what the level says.
    const folded = treeNodes(display.root).flatMap(({ id }) =>
      (foldOverride.known.has(id) ? foldOverride.folded : display.folded).has(id) ? id : [],
    )
    return { root: display.root, folded: new Set(folded) }
  }, [tree, shownLevel, foldOverride, key])
  return {
    objects,
    blocks,
    object,
    missingText,
    shown,
    key,
    level: shownLevel,
    // Needs both calls: the preference keeps the choice for views opened later, and the state
    // changes this one.
    setLevel: (next: Level) => {
      setPref(treeLevelPref, next)
      setLevel(next)
    },
    // Does nothing before there is a tree. The known ids are taken from the tree that the user saw
    // while folding.
    setFolded: (folded: Folded) =>
      shown &&
      setFoldOverride({ key, folded, known: new Set(treeNodes(shown.root).map(({ id }) => id)) }),
  }
}

/** The caret of whoever came from the text by a key. It comes back with Escape, or when the tree closes. */
const useCaretOfText = (section: HTMLElement | null) => {
  // Stays null when the tree was reached in another way, and then Escape is left to others.
  const caret = useRef<CaretSnapshot | null>(null)
  const goBack = useCallback(() => {
    // The line of a node that was opened is selected.
    if (caret.current?.editing) setSelection(null)
    resumeWriting(caret.current)
  }, [])
  // Only the cleanup matters. It has to be a layout effect, because its cleanup runs before the
  // section leaves the document. Later the focus would already be lost, and the check for the
  // active element would fail.
  useLayoutEffect(
    () => () => {
      // Waits for a microtask, so that the text gets the focus after React has finished the
      // update.
      if (section?.contains(document.activeElement)) queueMicrotask(goBack)
    },
    [section, goBack],
  )
  return { caret, goBack }
}

/**
 * Holds selection, focus and keys for both forms. A click or key becomes a TreeStep, apply stores
 * it as a path and perhaps a fold override, and the next render works out the shown tree and hands
 * it to the outline or the mind map.
 */
export const TreeView = ({ objectId }: { readonly objectId: string }) => {
  const { objects, blocks, object, missingText, shown, key, level, setLevel, setFolded } =
    useShownTree(objectId)
  const form = usePref(treeFormPref)
  // The ids from the root to the selected node. The selection is resolved from them at each
  // render, against the tree shown then, so folding or an edit can't leave an id that is no longer
  // visible.
  const [path, setPath] = useState<readonly string[]>([])
  const [isFocused, setFocused] = useState(false)
  // Part of fitKey, so raising it makes the mind map fit its view again.
  const [refit, setRefit] = useState(0)
  // State instead of a ref, so that the effects below run again once the element exists.
  const [section, setSection] = useState<HTMLElement | null>(null)
  const { fullscreen, enter, exit } = useFullscreen()
  // Owned here because the mind map draws into it and the download reads the image from it.
  const svg = useRef<SVGSVGElement>(null)
  const { caret, goBack } = useCaretOfText(section)
  const selected = shown && path.length ? resolveTreeSelection(shown, path) : null

  useEffect(() => {
    if (!section) return
    const answer = () => {
      const mode = takeKnowledgeTreeMode()
      if (mode) {
        // If there is no caret to keep, for example because the focus is already in the tree, the
        // earlier one remains.
        caret.current = keepCaret() ?? caret.current
        section.focus({ preventScroll: true })
      }
      if (mode === "fullscreen") enter()
    }
    // Called at once for a request that came before this view was ready, and after that for each
    // new one.
    answer()
    return onKnowledgeTreeRequest(answer)
  }, [section, enter, caret])

  const select = (id: string) => shown && setPath(treePathTo(shown.root, id).map(node => node.id))
  const apply = ({ selected: id, folded }: TreeStep) => {
    // Compared by identity. A step that only moves returns the set it was given, and storing that
    // as an override would keep the present folding for no reason.
    if (folded !== shown?.folded) setFolded(folded)
    // The path is looked up in the root shown before the step. That works because manual folding
    // changes the set and never the root.
    select(id)
  }
  const open = ({ blockId }: TreeNode) => {
    // The root has no block, and the block of a node may have been deleted meanwhile.
    if (!blockId || !blocks?.blocks.has(blockId)) return
    if (fullscreen) exit()
    // Whoever came from the text now returns to the end of the opened block, not to the old place.
    if (caret.current) caret.current = { editing: { pane: "main", id: blockId, caret: "end" } }
    closePanelOnPhoneWeb()
    const { pathname } = getRouter().state.location
    // If the address already names this block, navigating wouldn't change it, so the block is
    // revealed directly.
    if (pathname === objectPath(objectId, blockId)) revealBlockInPane(blockId)
    else navigateToObject(objectId, blockId)
  }
  const activate = (node: TreeNode) => {
    select(node.id)
    // During a presentation a click only selects a node, and doesn't leave the tree.
    if (!fullscreen) open(node)
  }
  /** Applies a step. The focus stays where it is. */
  const tell = ({ selected: id, folded }: TreeStep) => {
    // Contains the root and the node itself, so its length is the spoken level: 1 for the root, 2
    // for its children.
    const line = shown ? treePathTo(shown.root, id) : []
    const node = line.at(-1)
    if (!node) return
    const isParent = node.children.length > 0
    // Uses the folding of the step, since shown still has the one from before. A leaf gives false,
    // which is filtered out below.
    const state =
      isParent && translate(folded.has(id) ? "blockSelection.folded" : "blockSelection.unfolded")
    const depth = translate("blockSelection.level", { level: line.length })
    announce(joinItems([node.label, depth, state].filter(part => part !== false)))
  }
  // Keys both apply and announce a step. Clicks use apply or select without the announcement.
  const take = (next: TreeStep) => {
    apply(next)
    tell(next)
  }
  const toggle = (id: string) => shown && apply(toggleTreeNode(shown, id))

  const onKeyDown = (event: KeyboardEvent) => {
    const { target, nativeEvent } = event
    // Keys that belong to an input method or were handled further in are left alone.
    if (event.defaultPrevented || isComposingKey(nativeEvent)) return
    const { name, ctrl, alt, meta } = pressedKey(nativeEvent)
    // React also passes on events from portals, whose elements lie outside the section in the
    // document, hence the check. Shift isn't excluded, because Shift+Space is a step.
    if (meta || ctrl || alt || !section?.contains(target as Node)) return
    // Digits come before the toolbar check, so they also work while a toolbar button has the
    // focus. The match is a string, so "0" counts as found.
    const digit = /^Digit([0-4])$/.exec(name)?.[1]
    if (digit) {
      event.preventDefault()
      if (shown) setLevel(Number(digit) as Level)
      return
    }
    if (name === "Escape" && caret.current && !fullscreen) {
      event.preventDefault()
      goBack()
      return
    }
    // Inside the toolbar, Space, Enter and the arrows keep their usual effect on the controls.
    if (!shown || (target as Element).closest("[data-tree-toolbar]")) return
    const step = steps[name]
    if (!step && name !== "Enter" && name !== "KeyF") return
    // Keeps the panel from scrolling, and Enter from also clicking a focused button.
    event.preventDefault()
    // With nothing selected, any step key or Enter just selects the root. Enter on a selected node
    // opens it, even during a presentation, where a click would not.
    if (name === "KeyF") setRefit(refit + 1)
    else if (!selected) take({ selected: shown.root.id, folded: shown.folded })
    else if (step) take(step(shown, selected, form))
    else open(treePathTo(shown.root, selected).at(-1)!)
  }

  // The props that both forms share. Without a shown tree it is null, and the missing text or the
  // loading lines appear instead.
  const tree = shown && {
    root: shown.root,
    folded: shown.folded,
    objects,
    selected,
    focused: isFocused,
    onActivate: activate,
    onToggle: toggle,
  }
  return (
    <section
      ref={setSection}
      tabIndex={-1}
      data-note-visualization=""
      data-visualization-fullscreen={fullscreen ? "" : undefined}
      data-tree-form={form}
      aria-label={translate("treeView.noteStructureTree")}
      onKeyDown={onKeyDown}
      onFocus={() => setFocused(true)}
      onBlur={({ relatedTarget }) => {
        // Blur also arrives when the focus moves between two elements of the section, and then the
        // tree stays focused.
        if (!section?.contains(relatedTarget)) setFocused(false)
      }}
      onPointerDown={({ target }) => {
        // Makes the keys work after a click on an empty place or on a node of the mind map, which
        // is no button element. Real buttons take the focus themselves.
        if (!(target as Element).closest("button")) section?.focus({ preventScroll: true })
      }}
      className="tree-view relative flex h-full min-h-0 flex-col outline-none"
    >
      <h1 className="sr-only">{object?.title}</h1>
      <div className="relative min-h-0 flex-1 overflow-auto">
        {!tree && missingText && <EmptyState className="p-4 text-sm">{missingText}</EmptyState>}
        {!tree && !missingText && (
          <SkeletonLines label={translate("treeView.loadingNote")} className="p-4" />
        )}
        {tree && form === "outline" && <TreeOutline {...tree} presenting={fullscreen} />}
        {tree && form === "mindmap" && (
          <TreeMindMap {...tree} svg={svg} fitKey={`${key}:${refit}`} />
        )}
      </div>
      <div
        data-tree-toolbar=""
        className="floating absolute right-3 bottom-3 flex max-w-[calc(100%-24px)] flex-wrap items-center gap-0.5 p-1"
      >
        {shown && (
          <SegmentedControl
            label={translate("treeView.expandTo")}
            value={String(level)}
            onChange={next => setLevel(Number(next) as Level)}
            segmentClassName="px-1.5!"
            options={levels.map(each => ({
              value: String(each),
              label: each ? `H${each}` : translate("treeView.all"),
              title: each
                ? translate("treeView.expandToLevel", { v0: each })
                : translate("treeView.expandAll"),
            }))}
          />
        )}
        <SegmentedControl
          label={translate("treeView.form")}
          segmentClassName="flex-none"
          value={form}
          onChange={next => setPref(treeFormPref, next)}
          options={[
            formOption("outline", "treeView.formOutline", ListTree),
            formOption("mindmap", "treeView.formMindmap", Network),
          ]}
        />
        {shown && object && !fullscreen && (
          <TreeDownloadMenu
            form={form}
            title={object.title}
            markdown={() =>
              treeToMarkdown(shown, {
                // Current titles, which may differ from the labels in the note.
                titleOf: id => objects.get(id)?.title,
                isTag: markdownLookups.isTag,
              })
            }
            image={() => mindMapToPng(svg.current)}
          />
        )}
        <FullscreenButton fullscreen={fullscreen} enter={enter} exit={exit} />
      </div>
    </section>
  )
}
