/** The tree of a note as a list of rows. */
import { ChevronRight } from "lucide-react"
import { useEffect, useRef } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { classNames } from "#shared/lib/classNames.ts"
import type { Folded, TreeNode } from "./noteTree.ts"

/**
 * Renders a note tree as nested rows, and defines the props that the mind map shares. TreeOutline
 * starts with the root, and Branch calls itself for the children of every unfolded node. Nothing
 * is stored here: selection and folding come in as props, and clicks go out through onActivate and
 * onToggle. Keys aren't handled here either, so the rows and their buttons stay out of the tab
 * order.
 */
export interface TreeFormProps {
  readonly root: TreeNode
  readonly objects: ReadonlyMap<string, ObjectRecord>
  /**
   * The ids of folded nodes. A node that isn't in the set is open.
   */
  readonly folded: Folded
  /**
   * The id of the selected node, or null as long as nothing is selected.
   */
  readonly selected: string | null
  /** Keys act on the tree. */
  readonly focused: boolean
  /** The tree fills the window for a presentation. */
  readonly presenting: boolean
  readonly onActivate: (node: TreeNode) => void
  /**
   * Takes the id alone, because the mind map knows no more than that about a clicked circle.
   */
  readonly onToggle: (id: string) => void
}

/**
 * Draws one node and, below it, its children. The shared props are handed down unchanged, so root
 * remains the root of the whole tree and can be compared with node to style the title.
 */
const Branch = ({ node, ...tree }: TreeFormProps & { readonly node: TreeNode }) => {
  const { root, objects, folded, selected, onActivate, onToggle } = tree
  // Points to the row and not to the tree item around it, which also contains all the open
  // children and could be taller than the panel.
  const row = useRef<HTMLDivElement>(null)
  const isSelected = selected === node.id
  const isFolded = folded.has(node.id)
  // A leaf gets no aria-expanded, and an empty space as wide as the fold button, so that labels of
  // one level line up.
  const hasChildren = node.children.length > 0
  const target = objects.get(node.targetId ?? "")
  useEffect(() => {
    // Runs when the row becomes selected or appears as selected. With "nearest", a row that is
    // already in view doesn't move.
    if (isSelected) row.current?.scrollIntoView({ block: "nearest" })
  }, [isSelected])
  // The children of a folded node aren't rendered at all, so their rows lose their elements and
  // are created anew on unfolding.
  return (
    <div
      role="treeitem"
      tabIndex={-1}
      aria-selected={isSelected}
      aria-expanded={hasChildren ? !isFolded : undefined}
      data-toc-node={node.id}
      data-toc-kind={node.kind}
    >
      <div
        ref={row}
        data-toc-row={node.id}
        data-selected={isSelected ? "" : undefined}
        className="tree-row"
      >
        {hasChildren ? (
          <button
            type="button"
            tabIndex={-1}
            aria-expanded={!isFolded}
            aria-label={translate("tableOfContents.valueValue", {
              v0: translate(isFolded ? "blockMenu.expand" : "tableOfContents.collapse"),
              v1: node.label,
            })}
            onClick={() => onToggle(node.id)}
            className="touch-area relative grid size-5 flex-none place-items-center text-muted-foreground hover:text-foreground"
          >
            <ChevronRight
              aria-hidden
              className={classNames("size-3.5 transition-transform", !isFolded && "rotate-90")}
            />
          </button>
        ) : (
          <span className="size-5 flex-none" />
        )}
        <button
          type="button"
          tabIndex={-1}
          data-toc-entry=""
          data-toc-source={node.blockId}
          title={node.label}
          onClick={() => onActivate(node)}
          className={classNames(
            "flex min-w-0 flex-1 items-center gap-1.5 self-stretch text-start",
            node.kind === "heading" && "font-medium",
            node === root && "font-[650]",
            node.missing && "text-muted-foreground line-through",
          )}
        >
          {target && (
            <ClassIcon
              classId={target.objectClassId}
              className={classNames(
                "size-3.5 flex-none",
                !node.missing && classIconColor(target.objectClassId),
              )}
            />
          )}
          <span className="truncate">{node.label}</span>
        </button>
      </div>
      {hasChildren && !isFolded && (
        <div role="group" className="ms-3.5 border-s border-border ps-1.5">
          {node.children.map(child => (
            <Branch key={child.id} {...tree} node={child} />
          ))}
        </div>
      )}
    </div>
  )
}

/**
 * The root is a row like the others and can be folded too. The hint for a note without branches
 * stands outside the element with the tree role, because it is no tree item.
 */
export const TreeOutline = (tree: TreeFormProps) => (
  <nav
    data-toc=""
    aria-label={translate("treeView.formOutline")}
    data-focused={tree.focused ? "" : undefined}
    data-presenting={tree.presenting ? "" : undefined}
    className="tree-outline p-2 pb-16 text-sm"
  >
    <div role="tree" aria-label={tree.root.label}>
      <Branch {...tree} node={tree.root} />
    </div>
    {!tree.root.children.length && (
      <p className="px-2 py-3 text-muted-foreground">
        {translate("tableOfContents.thisNoteHasNoHeadingsOrObject")}
      </p>
    )}
  </nav>
)
