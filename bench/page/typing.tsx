// An outline, and beside it a plain ProseMirror document with as many paragraphs.
import { baseKeymap } from "prosemirror-commands"
import { keymap } from "prosemirror-keymap"
import { Schema } from "prosemirror-model"
import { EditorState, TextSelection } from "prosemirror-state"
import { EditorView } from "prosemirror-view"
import { flushSync } from "react-dom"
import { createRoot } from "react-dom/client"
import { setRouter } from "#core/navigation/routes/router.ts"
import { installEditor } from "#editor/installEditor.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import { dispatch, setEditing, setObjects, setPane, setTree } from "#model/store/outlineStore.ts"
import { runOutlineCommand } from "#outline/commands/runOutlineCommand.ts"
import { OutlineView } from "#outline/pane/OutlinePane.tsx"
import { setOutlineCommands } from "#outline/state/outlineCommandsPort.ts"
import { TooltipProvider } from "#shared/controls/HintTooltip.tsx"

const main = document.querySelector("main")!
const noteId = "note"
const lineOf = (index: number) => `Line ${index} of the note, 一段中文 and some words.`

/** A heading with a few lines under it, again and again. */
const specsOf = (count: number): BlockSpec[] => {
  // The number in the id is the line's index over the whole note, so `b2` is the third line, as in
  // the plain document.
  const line = (index: number): BlockSpec => ({
    id: `b${index}`,
    content: [{ type: "text", text: lineOf(index) }],
  })
  // Ten lines make a section: section 3 is the heading `b30` with `b31` to `b39` under it. A count
  // that is no multiple of ten loses its rest, so 125 gives 120 lines.
  const sections = Array.from({ length: count / 10 }, (_, section) => ({
    ...line(section * 10),
    kind: "h3" as const,
    children: Array.from({ length: 9 }, (_, index) => line(section * 10 + index + 1)),
  }))
  return [{ id: "top", content: [], children: sections }]
}

/**
 * Reading `scrollHeight` forces the browser to lay the page out now instead of after the script.
 */
const laidOut = () => void main.scrollHeight

/** The time until the page could be painted. */
const timed = (work: () => void): number => {
  const start = performance.now()
  // Without `flushSync`, React could put the rendering off until after the clock is read.
  flushSync(work)
  laidOut()
  return performance.now() - start
}

const showOutline = (count: number): number => {
  installEditor()
  setOutlineCommands(runOutlineCommand)
  // Stands in for the router: a link ending in `/z/b10` shows that block alone, and one without
  // `/z/` the whole note.
  const zoom = ({ href }: { href: string }) =>
    setPane("main", { objectId: noteId, scope: href.split("/z/")[1] ?? null })
  setRouter({ navigate: zoom } as never)
  setObjects([newObjectRecord("A note", classIds.concept, {}, noteId)])
  // The tree is built and stored before the clock starts, so only rendering and layout are timed.
  setTree(noteId, treeFromSpecs(specsOf(count), 0))
  setPane("main", { objectId: noteId, scope: null })
  return timed(() =>
    createRoot(main).render(
      <TooltipProvider delay={500}>
        <OutlineView pane="main" />
      </TooltipProvider>,
    ),
  )
}

const schema = new Schema({
  nodes: {
    doc: { content: "paragraph+" },
    paragraph: { content: "text*", toDOM: () => ["p", 0] },
    text: {},
  },
})

const showPlain = (count: number): void => {
  const lines = Array.from({ length: count }, (_, index) =>
    schema.node("paragraph", null, schema.text(lineOf(index))),
  )
  const state = EditorState.create({
    doc: schema.node("doc", null, lines),
    plugins: [keymap(baseKeymap)],
  })
  const view = new EditorView(main, { state })
  // A paragraph's size is its text plus two, for its start and end. The first two lines have 40
  // characters each, so this is 42 + 42 + 5 = 89: one step into the third paragraph and four
  // characters on, the same caret as in `editThird`. It takes at least three lines.
  const inThird = lines[0]!.nodeSize + lines[1]!.nodeSize + 5
  view.dispatch(state.tr.setSelection(TextSelection.create(state.doc, inThird)))
  view.focus()
}

/**
 * Returns when the change is in the page, so that typing can follow at once.
 */
const editThird = (): void => flushSync(() => setEditing({ id: "b2", caret: 4, pane: "main" }))

const foldTop = (): number => timed(() => dispatch({ type: "toggleCollapse", id: "top" }))

const foldAll = (): number => timed(() => void runOutlineCommand("foldAll", "main"))

const zoomTo = (id: string | null): number =>
  timed(() => setPane("main", { objectId: noteId, scope: id }))

// The commands for whoever drives the page. `showOutline` has to come before the edit, folds and
// zoom, which work on the note it stores.
Object.assign(globalThis, {
  bench: { showOutline, showPlain, editThird, foldTop, foldAll, zoomTo },
})
