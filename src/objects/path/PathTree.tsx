/** The titles below a path, level by level. */
import { ChevronRight } from "lucide-react"
import { useState } from "react"
import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import type { TitleTreeNode } from "#model/titles/titleTree.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { PathLink, useTitlePathIndex } from "#shared/objectDisplay/TitlePaths.tsx"

interface PathTreeRowProps {
  readonly node: TitleTreeNode
  /**
   * Zero for the titles directly below the page's path. A row is indented by 20 pixels per level
   * plus 3, so depth 2 gives 43.
   */
  readonly depth: number
}

/**
 * One title and, once opened, the rows below it. These follow as siblings in the same flat list
 * and not as a nested one, so only the indentation shows the level.
 */
const PathTreeRow = ({ node, depth }: PathTreeRowProps) => {
  const { path, label, children, count, objectId } = node
  // Each row keeps this for itself, starting closed. Closing a row unmounts those below, so they
  // are closed again when it is reopened.
  const [isOpen, setOpen] = useState(false)
  // Undefined for a title without a note, and also while the note isn't in the store. An empty
  // space of the icon's size then keeps the labels aligned.
  const object = useOutlineStore(({ objects }) => (objectId ? objects.get(objectId) : undefined))
  return (
    <>
      <li
        data-path-row={path}
        className="flex h-8 items-center gap-1.5 rounded-md pe-2 hover:bg-accent touch:h-11"
        // Aligns the first arrow with the heading.
        style={{ paddingInlineStart: depth * 20 + 3 }}
      >
        {children.length > 0 ? (
          <button
            type="button"
            aria-expanded={isOpen}
            aria-label={translate(isOpen ? "titlePath.collapse" : "titlePath.expand")}
            className="touch-area relative grid size-6 flex-none place-items-center rounded-sm text-muted-foreground hover:text-foreground"
            onClick={() => setOpen(!isOpen)}
          >
            <ChevronRight
              aria-hidden
              className={classNames("size-3.5 transition-transform", isOpen && "rotate-90")}
            />
          </button>
        ) : (
          <span className="size-6 flex-none" />
        )}
        {object ? (
          <ObjectIcon
            object={object}
            className={classNames("size-4 flex-none", classIconColor(object.objectClassId))}
          />
        ) : (
          <span className="size-4 flex-none" />
        )}
        <PathLink
          path={path}
          objectId={objectId}
          className={classNames("min-w-0 flex-1 truncate", !objectId && "text-muted-foreground")}
        >
          {label}
        </PathLink>
        {count > 0 && (
          <span className="text-xs text-muted-foreground tabular-nums">{formatNumber(count)}</span>
        )}
      </li>
      {isOpen && <PathRows keys={children} depth={depth + 1} />}
    </>
  )
}

/**
 * Calls `PathTreeRow`, which calls this again for its children, but only when open. Closed
 * branches cost no drawing.
 */
const PathRows = ({
  keys,
  depth,
}: {
  readonly keys: readonly string[]
  readonly depth: number
}) => {
  const { nodes } = useTitlePathIndex()
  return keys.map(key => {
    const node = nodes.get(key)
    // A key that the index doesn't hold draws nothing. As the React key it also lets a row stay
    // open when its neighbours change.
    return node && <PathTreeRow key={key} node={node} depth={depth} />
  })
}

/**
 * Begins with the children, since the page's heading already shows the node itself.
 */
export const PathChildren = ({ node }: { readonly node: TitleTreeNode }) => (
  <ul data-path-children="" className="-mx-2">
    <PathRows keys={node.children} depth={0} />
  </ul>
)
