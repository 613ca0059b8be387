/** The tree of a note as a mind map. */
import { Markmap } from "markmap-view"
import { type RefObject, useEffect, useRef } from "react"
import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { labelled } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { isTag } from "#model/titles/objectNames.ts"
import { escapeHtml } from "#shared/lib/escapeHtml.ts"
import { prefersReducedMotion } from "#shared/lib/platform.ts"
import { type Folded, type TreeNode, treeNodes } from "./noteTree.ts"
import type { TreeFormProps } from "./TreeOutline.tsx"

/**
 * Draws a note tree into an svg with Markmap. Each TreeNode becomes a Markmap node that carries
 * the tree id twice, in its HTML for clicks and in its payload for lookups. The first effect
 * creates the map and its listeners and has to run before the second, which sets the data, fits
 * the view and marks the selection. What is folded is decided outside: a click on a fold circle
 * goes out through onToggle and comes back as new data.
 */
type Drawn = NonNullable<Markmap["state"]["data"]>

/** At the bottom there is more room, for the toolbar. */
const visiblePadding = { left: 48, right: 48, top: 48, bottom: 72 }

const looks: Readonly<Record<TreeNode["kind"], string>> = {
  root: "tree-root",
  heading: "tree-heading",
  link: "tree-link",
}

/**
 * Builds the HTML that Markmap inserts as the content of a node. Label, id and hint come from
 * notes, so they pass through escapeHtml before they are joined into the markup.
 */
const treeNodeHtml = (node: TreeNode, target: ObjectRecord | undefined): string => {
  const { id, kind, label, missing } = node
  const classes = [looks[kind], missing && "tree-missing"]
  const color = target && !missing ? classIconColor(target.objectClassId) : ""
  const hint = missing
    ? ` title="${escapeHtml(labelled(label, translate("treeView.objectDeleted")))}"`
    : ""
  // A link whose object isn't in the map gets the plain sign, since nothing tells whether it was a
  // tag.
  const sign = kind !== "link" ? "" : target && isTag(target) ? "#" : "◦ "
  const role = kind === "root" ? "" : ' role="button" tabindex="-1"'
  return `<span class="${color}"><span data-tree-id="${escapeHtml(id)}"${role} class="${classes.filter(Boolean).join(" ")}"${hint}>${sign}${escapeHtml(label)}</span></span>`
}

/**
 * Folded nodes keep their children in the data and are marked with fold 1, so unfolding changes a
 * single flag.
 */
const toMindMapData = (
  node: TreeNode,
  objects: ReadonlyMap<string, ObjectRecord>,
  folded: Folded,
): Parameters<Markmap["setData"]>[0] & object => ({
  content: treeNodeHtml(node, objects.get(node.targetId ?? "")),
  children: node.children.map(child => toMindMapData(child, objects, folded)),
  payload: { id: node.id, fold: folded.has(node.id) ? 1 : 0 },
})

const idOf = ({ payload }: Drawn): string => String((payload as { id?: unknown } | undefined)?.id)

/**
 * Searches depth first, by the id in the payload. Children of folded nodes are searched too.
 */
const findDrawn = (node: Drawn | undefined, id: string): Drawn | undefined => {
  if (!node || idOf(node) === id) return node
  for (const child of node.children) {
    const found = findDrawn(child, id)
    if (found) return found
  }
  return undefined
}

/** With smaller letters nobody could read the map. */
const smallestScale = 0.85
/**
 * The distance in pixels from the left edge to the root when the tree is too large to fit.
 */
const marginLeft = 16

/**
 * The greatest width of a node, and the gap between two levels. In a narrow panel, both leave room for the
 * headings further in.
 */
const widthsIn = ({ clientWidth }: Element) => ({
  maxWidth: Math.min(280, Math.round(clientWidth * 0.4)),
  spacingHorizontal: Math.min(56, Math.max(24, Math.round(clientWidth * 0.07))),
})

/** Shows a small tree as a whole. Of a large tree it shows the root, and as much as fits beside it. */
const showReadable = async (made: Markmap): Promise<void> => {
  const { data, rect } = made.state
  const element = made.svg.node()!
  const { width, height } = element.getBoundingClientRect()
  // The hint for an empty note is placed below the title with this height, so it is set before any
  // return.
  element.parentElement!.style.setProperty("--tree-height", `${rect.y2 - rect.y1}px`)
  // The scale at which the whole tree would fit. A tree of 800 by 300 in a panel of 400 by 600
  // gives min(0.5, 2) = 0.5. That is below 0.85, so the root goes to the left edge at 0.85,
  // halfway down, and the rest runs out of view.
  const scale = Math.min(width / (rect.x2 - rect.x1), height / (rect.y2 - rect.y1))
  if (!data || scale >= smallestScale) return made.fit()
  const root = data.state.rect
  made.svg.call(made.zoom.scaleTo, smallestScale)
  made.svg.call(made.zoom.translateTo, root.x, root.y + root.height / 2, [marginLeft, height / 2])
}

/**
 * The drawing state of one Markmap instance. A new instance needs a fresh one, or the second
 * effect would take the old data for drawn and leave the new map empty.
 */
const undrawn = () => ({
  number: 0,
  data: "",
  fitted: "",
  /** The last selection that was scrolled into view. */
  seen: null as string | null,
  done: Promise.resolve(),
})

interface TreeMindMapProps extends Omit<TreeFormProps, "presenting"> {
  readonly svg: RefObject<SVGSVGElement | null>
  /** When this changes, the whole tree is fitted into the view again. */
  readonly fitKey: string
}

export const TreeMindMap = ({
  svg,
  root,
  objects,
  folded,
  selected,
  focused,
  fitKey,
  onActivate,
  onToggle,
}: TreeMindMapProps) => {
  const map = useRef<Markmap | null>(null)
  const drawing = useRef(undrawn())
  // The listeners are attached once per map, but read the root and the callbacks from here, so
  // they work with the latest render.
  const actions = useRef({ root, onActivate, onToggle })
  actions.current = { root, onActivate, onToggle }

  useEffect(() => {
    const element = svg.current!
    const made = Markmap.create(element, {
      autoFit: false,
      color: () => "var(--muted-foreground)",
      duration: prefersReducedMotion() ? 0 : 250,
      maxInitialScale: 1.2,
      paddingX: 10,
      pan: false,
      spacingVertical: 6,
      ...widthsIn(element),
    })
    // Takes away the double click of d3-zoom, because a double click beside the nodes fits the
    // whole tree here.
    made.svg.on("dblclick.zoom", null)
    // Replaces the folding that Markmap would do by itself.
    made.handleClick = (_event, node) => actions.current.onToggle(idOf(node))
    map.current = made
    drawing.current = undrawn()
    const press = ({ target }: MouseEvent) => {
      const id = (target as Element).closest<HTMLElement>("[data-tree-id]")?.dataset.treeId
      // The id from the HTML is looked up in the current root, so a click on a node that has just
      // disappeared does nothing.
      const node = id && treeNodes(actions.current.root).find(each => each.id === id)
      if (node) actions.current.onActivate(node)
    }
    const showAll = () => void made.fit()
    const fitOutside = ({ target }: MouseEvent) => {
      if (!(target as Element).closest("[data-tree-id]")) showAll()
    }
    element.addEventListener("click", press)
    element.addEventListener("dblclick", fitOutside)
    const fitIntoPanel = async () => {
      if (!made.state.data) return
      // In a panel 500 pixels wide, nodes get at most 200 pixels and levels a gap of 35.
      Object.assign(made.options, widthsIn(element))
      await made.renderData()
      // The map may have been destroyed during the wait.
      if (map.current === made) await showReadable(made)
    }
    const observer = new ResizeObserver(() => void fitIntoPanel())
    observer.observe(element)
    return () => {
      observer.disconnect()
      element.removeEventListener("click", press)
      element.removeEventListener("dblclick", fitOutside)
      made.destroy()
      // React renders no children into this svg, so whatever Markmap drew is removed by hand
      // before another map uses the element.
      element.replaceChildren()
      map.current = null
    }
  }, [svg])

  useEffect(() => {
    const made = map.current!
    const state = drawing.current
    const data = toMindMapData(root, objects, folded)
    // Compared as text, because a new objects map or another selection often leaves the drawing as
    // it was, and then setData can be skipped.
    const text = JSON.stringify(data)
    if (text !== state.data) {
      state.data = text
      state.done = made.setData(data)
    }
    // Numbers the runs of this effect. After a wait, a run that is no longer the latest stops, so
    // an old selection can't win over a newer one.
    const number = ++state.number
    const finish = async () => {
      await state.done
      if (map.current !== made || state.number !== number) return
      if (state.fitted !== fitKey) {
        // Without branches nobody knows yet how much room the tree will need,
        // so it is fitted again later.
        state.fitted = root.children.length ? fitKey : ""
        await showReadable(made)
      }
      // Searched after the data has been set, since the highlight needs Markmap's own node and not
      // the TreeNode.
      const node = selected ? findDrawn(made.state.data, selected) : undefined
      await made.setHighlight(node ?? null)
      // Only a new selection moves the view, since the user may have moved
      // elsewhere after the last one.
      if (state.number !== number || state.seen === selected) return
      // Clearing the selection stores null here, so selecting the same node again later scrolls to
      // it once more.
      state.seen = selected
      if (node) await made.ensureVisible(node, visiblePadding)
    }
    void finish()
  }, [root, objects, folded, selected, fitKey])

  return (
    <>
      <svg
        ref={svg}
        data-tree-canvas=""
        data-focused={focused ? "" : undefined}
        role="group"
        aria-label={translate("treeView.noteStructure")}
        className="tree-canvas"
      />
      {!root.children.length && (
        // Below the title, which can have many lines.
        <p className="absolute inset-x-6 top-1/2 mt-[calc(var(--tree-height,0px)*0.6+16px)] text-center text-muted-foreground">
          {translate("treeView.thisNoteHasNoHeadingsOrWikilinks")}
        </p>
      )}
    </>
  )
}
