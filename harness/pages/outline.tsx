// An outline in memory, for browser tests: /outline.html?blocks=5000&document
import { createRoot } from "react-dom/client"
import { objectPath } from "#core/navigation/links/linkForms.ts"
import { setRouter } from "#core/navigation/routes/router.ts"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { setPref } from "#data/prefs/preference.ts"
import { installEditor } from "#editor/installEditor.ts"
import { loadPaste } from "#editor/keys/paste.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { initLanguage } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { newObjectRecord } from "#model/store/newObject.ts"
import {
  dispatch,
  outlineStore,
  setEditing,
  setObjects,
  setPane,
  setRefCounts,
  setSelection,
  setTree,
} from "#model/store/outlineStore.ts"
import { runOutlineCommand } from "#outline/commands/runOutlineCommand.ts"
import { OutlineView } from "#outline/pane/OutlinePane.tsx"
import { OutlineTail } from "#outline/pane/OutlineTail.tsx"
import { useOutlineDocumentEvents } from "#outline/selection/outlineDocumentEvents.ts"
import { setOutlineCommands } from "#outline/state/outlineCommandsPort.ts"
import { installBlockTouch } from "#outline/touch/blockTouch.ts"
import { TooltipProvider } from "#shared/controls/HintTooltip.tsx"
import { keepCaretAtPresses } from "#shared/controls/pressedButtons.ts"

const query = new URLSearchParams(location.search)
const noteId = "note"

/**
 * Builds a list with a single text node. Without marks, `marks.length` is 0 and spreading 0 adds
 * nothing, so the node then has no `marks` key at all instead of an empty list.
 */
const text = (value: string, ...marks: ("bold" | "code" | "highlight")[]): InlineContent => [
  {
    type: "text",
    text: value,
    ...(marks.length && { marks: marks.map(type => ({ type })) }),
  } as never,
]
const link = (id: string): InlineContent => [{ type: "wikiLink", attrs: { id } }]
/**
 * A string becomes one unmarked text node, while a list, such as one joined from `text` and
 * `link`, is kept as it is. `more` is spread last, so anything in it wins over the content given
 * first.
 */
const row = (content: string | InlineContent, more: Partial<BlockSpec> = {}): BlockSpec => ({
  content: typeof content === "string" ? text(content) : content,
  ...more,
})

/**
 * The links name `mara`, `spaced` and `learning`, which are the ids of object records set further
 * down. The row `first` has a fixed id because the reference count is keyed by it. Change either
 * side only together with the other.
 */
const sample: readonly BlockSpec[] = [
  row("晨间笔记", {
    kind: "h2",
    children: [
      row(
        [
          ...text("和 "),
          ...link("mara"),
          ...text(" 聊了 "),
          ...link("spaced"),
          ...text("：复习的间隔应该由"),
          ...text("遗忘的速度", "highlight"),
          ...text("决定，而不是日历。"),
        ],
        { id: "first" },
      ),
      row(
        [
          ...text("The interval grows by a factor, not by a constant: "),
          ...text("next = last × ease", "code"),
          ...text(" "),
          ...link("learning"),
        ],
        {
          children: [
            row("把公式写进卡片", { kind: "done" }),
            row("用上个月的数据试一遍", { kind: "todo" }),
          ],
        },
      ),
      row("书里的例子", { collapsed: true, children: [row("hidden")] }),
      row(
        "A paragraph long enough to wrap: what one reads twice one begins to argue with, and what one argues with one remembers. 长一些的段落会换行，行与行之间留出的空隙要让人读得下去，中文和 English 混排时也一样。",
      ),
    ],
  }),
  row("读书", {
    kind: "h3",
    children: [
      row("如果一本书值得读，就值得读两遍；第二遍，是为了和作者争论。", { kind: "quote" }),
      row("先读目录和索引，再决定读法。", { kind: "callout", props: { callout: "tip" } }),
      row("Order matters", {
        kind: "h4",
        children: ["Inspect", "Question", "Read", "Recite"].map(step =>
          row(step, { kind: "numbered" }),
        ),
      }),
      row("", { kind: "divider" }),
      row("const next = last * ease\nreturn Math.round(next)", {
        kind: "code",
        props: { lang: "javascript" },
      }),
      row("A bullet of its own", { kind: "bullet" }),
    ],
  }),
  row(""),
]

/**
 * The ids follow the position, so a count of 5000 gives `b0` to `b4999` and a test can name a row
 * without looking it up.
 */
const many = (count: number): BlockSpec[] =>
  Array.from({ length: count }, (_, index) =>
    row(`Block ${index} of the note, 一段中文 and some words.`, { id: `b${index}` }),
  )

/**
 * Kept outside `Page`, so that the hook receives the same function at each render.
 */
const noNoteIsComing = () => {}

const Page = () => {
  useOutlineDocumentEvents(noNoteIsComing)
  return (
    <div className="flex h-full p-2">
      <main className="sheet flex-1 overflow-y-auto" data-scroll="">
        <div className="note-column mx-auto max-w-[850px]">
          <h1 className="page-title mb-5">2026-12-22</h1>
          <OutlineView pane="main" />
          <OutlineTail />
        </div>
      </main>
    </div>
  )
}

// The language comes from `?lang=` and is Chinese without it. `save` does nothing, so a choice
// made on this page is not kept.
initLanguage({ preferred: [query.get("lang") ?? "zh-CN"], save: () => {} })
document.documentElement.classList.toggle("dark", query.has("dark"))
// The first record is the note that the pane shows, the others are what the sample links to.
// `document` counts by being present, whatever its value: `?document` is enough to set the layout.
setObjects([
  newObjectRecord(
    "2026-12-22",
    classIds.concept,
    query.has("document") ? { layout: "document" } : {},
    noteId,
  ),
  newObjectRecord("Mara", classIds.person, {}, "mara"),
  newObjectRecord("间隔重复", classIds.concept, {}, "spaced"),
  newObjectRecord("学习/记忆", classIds.tag, {}, "learning"),
])
/**
 * A missing parameter gives `Number(null)`, which is 0, and a text that is no number gives NaN.
 * Both are falsy and lead to the sample, as does `blocks=0`, while `blocks=5000` builds 5000 rows.
 */
const count = Number(query.get("blocks"))
setTree(noteId, treeFromSpecs(count ? many(count) : sample, 0))
setPane("main", { objectId: noteId, scope: null })
// Concerns the sample only, since the rows made by `many` have no id `first`.
setRefCounts(noteId, new Map([["first", 2]]))
installEditor()
// Nothing holds on to the controller, so the signal is never aborted and this lasts as long as the
// page.
keepCaretAtPresses(new AbortController().signal)
// The module stops here until the paste code has loaded. `playground` is set and the outline is
// rendered only afterwards, so a test that sees either need not wait for pasting.
await loadPaste()
setOutlineCommands(runOutlineCommand)
// Replaces the router. In the application zooming changes the address, while here the pane zooms at
// once.
const place = { pathname: objectPath(noteId) }
setRouter({
  state: { location: place, shown: place },
  // Takes the scope from what follows `/z/`: an address ending in `/z/b12` zooms to `b12`. Without
  // that part the split has no second item, and null shows the whole note.
  navigate: ({ href }: { href: string }) =>
    setPane("main", { objectId: noteId, scope: href.split("/z/")[1] ?? null }),
} as never)
// Gives browser tests a global through which they can read the store and call these functions from
// outside the module. It is set before the first render.
Object.assign(globalThis, {
  playground: {
    store: outlineStore,
    dispatch,
    installBlockTouch,
    runOutlineCommand,
    setEditing,
    setPane,
    setReadingMode: (isOn: boolean) => setPref(readingModePref, isOn),
    setRefCounts,
    setSelection,
    setTree,
    treeFromSpecs,
  },
})
createRoot(document.querySelector("#root")!).render(
  <TooltipProvider delay={500}>
    <Page />
  </TooltipProvider>,
)
// The page's `h-full` is a share of its parent's height, so the root needs a height of its own for
// the inner area to scroll.
document.querySelector<HTMLElement>("#root")!.style.height = "100%"
