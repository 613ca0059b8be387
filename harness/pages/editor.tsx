// The editor with an outline in memory, for browser tests: /editor.html?blocks=100. With &tools it
// also has the toolbar and the popups.

import { memo } from "react"
import { createRoot } from "react-dom/client"
import { dataStore } from "#data/store/dataStore.ts"
import { EditorTools } from "#editor/EditorTools.tsx"
import { installEditor } from "#editor/installEditor.ts"
import { loadPaste } from "#editor/keys/paste.ts"
import { DatePickPopup } from "#editor/menus/DatePickPopup.tsx"
import { NewPagePopupHost } from "#editor/menus/NewPagePopup.tsx"
import { SuggestPopup } from "#editor/menus/SuggestPopup.tsx"
import { EditorHost } from "#editor/surface/EditorHost.tsx"
import { changeEditorPlugins } from "#editor/surface/sharedEditor.ts"
import { InlineContentView } from "#editor/view/InlineContentView.tsx"
import { type BlockSpec, rootKey } from "#model/blocks/block.ts"
import { specsFromTree, treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { initLanguage } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import {
  dispatch,
  outlineStore,
  setEditing,
  setObjects,
  setPane,
  setTree,
  upsertObject,
} from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { keepFocusPlace } from "#shared/controls/focusPlace.ts"
import { TooltipProvider } from "#shared/controls/HintTooltip.tsx"

/**
 * The one note whose tree is shown. Rows, showSpecs and readSpecs all look it up by this id.
 */
const noteId = "note"

/**
 * Undefined once the block or the whole tree is gone, in which case Row draws nothing.
 */
const useBlock = (id: string) => useOutlineStore(({ trees }) => trees.get(noteId)?.blocks.get(id))

/**
 * Row and Rows call each other down the outline. The id is the only prop, so memo skips a row when
 * just its parent is drawn again, and content, editing and selection reach it through its own
 * store selectors.
 */
const Row = memo(({ id }: { readonly id: string }) => {
  const block = useBlock(id)
  const isEdited = useOutlineStore(({ editing }) => editing?.id === id)
  const isSelected = useOutlineStore(({ selected }) => selected.has(id))
  if (!block) return null
  return (
    <div data-block-id={id} className="contain-content">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: The editor comes where the mouse goes. */}
      <div
        data-block-text=""
        className={`whitespace-break-spaces py-1 ${isSelected ? "bg-accent" : ""}`}
        onMouseDown={event => {
          // Leaves other buttons than the main one (0) to the browser, and also clicks in the
          // block being edited, where the editor has to place the caret itself.
          if (isEdited || event.button) return
          event.preventDefault()
          // The editor isn't in this row yet, so the caret is given as a point in the window
          // instead of a text position.
          setEditing({ id, caret: { x: event.clientX, y: event.clientY } })
        }}
      >
        {isEdited ? <EditorHost id={id} /> : <InlineContentView content={block.content} />}
      </div>
      <Rows parent={id} />
    </div>
  )
})

/**
 * A null parent means the top level, whose children are stored under rootKey. A block without
 * children ends the recursion.
 */
const Rows = ({ parent }: { readonly parent: string | null }) => {
  const ids = useOutlineStore(({ trees }) => trees.get(noteId)?.children.get(parent ?? rootKey))
  if (!ids?.length) return null
  return (
    <div className={parent ? "pl-6" : "p-8 text-[15px]"}>
      {ids.map(id => (
        <Row key={id} id={id} />
      ))}
    </div>
  )
}

/**
 * Replaces the whole outline. Undo steps and the edited block belong to the tree before, so they
 * are dropped first.
 */
const showSpecs = (specs: readonly BlockSpec[]): void => {
  outlineStore.setState({ undoStack: [], redoStack: [], editing: null })
  setTree(noteId, treeFromSpecs(specs, 0))
}

/**
 * The counterpart of showSpecs: reads the current tree back as specs, beginning with its top-level
 * blocks. It needs a tree, so showSpecs must have run before.
 */
const readSpecs = (): BlockSpec[] => {
  const tree = outlineStore.getState().trees.get(noteId)!
  return specsFromTree(tree, childrenOf(tree, null), true)
}

// Browser tests drive the page through this global, which has the same store and functions that
// the components use.
Object.assign(globalThis, {
  playground: {
    store: outlineStore,
    changeEditorPlugins,
    dispatch,
    readSpecs,
    setEditing,
    showSpecs,
    upsertObject,
  },
})

// New notes for links aren't stored either.
Object.assign(dataStore, { createObject: () => new Promise(() => {}) })

// The language is fixed to English, and saving does nothing.
initLanguage({ preferred: ["en"], save: () => {} })
/**
 * Object ids with their titles. The note itself is among them, and the others give links something
 * to point to.
 */
const titles = { [noteId]: "A note", foo: "Foo", kyoto: "Places/Kyoto" }
setObjects(
  Object.entries(titles).map(([id, title]) => newObjectRecord(title, classIds.concept, {}, id)),
)
const query = new URLSearchParams(location.search)
/**
 * Only a missing parameter gives 100. With blocks=3 the outline has b0, b1 and b2, and with
 * blocks=0 it is empty.
 */
const count = Number(query.get("blocks") ?? 100)
showSpecs(
  Array.from({ length: count }, (_, index) => ({
    id: `b${index}`,
    content: [{ type: "text", text: `Block ${index} of the note, 一段中文 and some words.` }],
  })),
)
setPane("main", { objectId: noteId, scope: null })
installEditor()
keepFocusPlace()
// Nothing is drawn until this has finished, so a test that sees a block can count on it.
await loadPaste()
createRoot(document.querySelector("#root")!).render(
  <TooltipProvider delay={500}>
    <Rows parent={null} />
    <SuggestPopup />
    <DatePickPopup />
    <NewPagePopupHost />
    {query.has("tools") && <EditorTools />}
  </TooltipProvider>,
)
