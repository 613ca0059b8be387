/** The views of a list, as tabs that can be chosen, renamed, copied, moved and added. */

import { Copy, Pencil, Plus, Trash2 } from "lucide-react"
import { useLayoutEffect, useRef, useState } from "react"
import { InlineTextField } from "#editor/fields/InlineTextField.tsx"
import { translate } from "#model/i18n/translate.ts"
import type { DatabaseView } from "#model/views/viewDefinitions.ts"
import type { ViewLayout } from "#model/views/viewLayouts.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Menu, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from "#shared/controls/Menu.tsx"
import { markOverflow, showInRow } from "#shared/controls/markOverflow.ts"
import { useDragReorder } from "#shared/controls/useDragReorder.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { isDragClick } from "#shared/lib/pointerDrag.ts"
import { LayoutIcon, layoutLabel, layouts, viewDisplayName } from "../views/viewLabels.tsx"

/**
 * The changes that the tabs can ask for. They work on ids, and the tabs keep no list of their own,
 * so a change shows once the parent passes new `views`.
 */
export interface ViewEdits {
  readonly onRename: (id: string, name: string) => void
  readonly onDuplicate: (id: string) => void
  readonly onRemove: (id: string) => void
  /**
   * `after` tells on which side of the target the moved view lands: true is behind it, where the
   * marker is drawn at the right edge.
   */
  readonly onMove: (id: string, targetId: string, after: boolean) => void
  readonly onCreate: (layout: ViewLayout) => void
}

interface ViewTabsProps {
  readonly views: readonly DatabaseView[]
  readonly current: string
  readonly onSelect: (id: string) => void
  /**
   * Its presence alone decides whether the tabs can be edited.
   */
  readonly edits?: ViewEdits
}

/**
 * Shared by both kinds of tabs. The look of the current tab hangs on `aria-selected`, so that
 * attribute has to be set for the highlight to appear.
 */
const tabClass =
  "relative inline-flex h-7.5 max-w-80 items-center gap-1.5 rounded-md px-2.5 font-medium text-muted-foreground transition-colors hover:bg-accent -outline-offset-2 aria-selected:bg-secondary aria-selected:text-foreground touch:h-11"

/** The tabs of a list that can't be edited, as in an embedded list. */
const ReadOnlyTabs = ({ views, current, onSelect }: ViewTabsProps) => (
  <div role="tablist" aria-label={translate("notesDb.views")} className="flex flex-wrap gap-0.5">
    {views.map(view => (
      <button
        key={view.id}
        type="button"
        role="tab"
        aria-selected={view.id === current}
        onClick={() => onSelect(view.id)}
        className={tabClass}
      >
        <LayoutIcon layout={view.layout} className="size-3.5 flex-none" />
        <span className="truncate">{viewDisplayName(view)}</span>
      </button>
    ))}
  </div>
)

/**
 * Each view is drawn either as a text field, while it is being named, or as a tab that is also the
 * trigger of its menu. Pointer and click handlers work together: the press notes whether the menu
 * was open and starts a possible drag, and the click then decides between choosing, renaming and
 * opening the menu.
 */
const EditableTabs = ({
  views,
  current,
  onSelect,
  edits,
}: ViewTabsProps & { readonly edits: ViewEdits }) => {
  // The id of the view whose tab is a text field now. One id for the whole row means that at most
  // one view is renamed at a time.
  const [named, setNamed] = useState<string | null>(null)
  // The id of the view whose menu is open, or null. The menus are controlled by it, so opening one
  // closes another.
  const [menu, setMenu] = useState<string | null>(null)
  /** Whether the menu was open before the press. Then the press closes it and doesn't open it again. */
  const hadMenu = useRef(false)
  // The hook finds the row through `drag.list` and gets the press through `drag.start`. Tabs move
  // along the horizontal axis.
  const drag = useDragReorder<HTMLDivElement>(edits.onMove, "x")
  // What `markOverflow` returns becomes the cleanup of the effect. A layout effect runs before the
  // browser paints, so the row isn't seen unmarked first.
  useLayoutEffect(() => markOverflow(drag.list.current), [drag.list])
  return (
    <div className="flex min-w-0 items-center gap-0.5">
      <div
        ref={drag.list}
        role="tablist"
        aria-label={translate("notesDb.views")}
        className="fade-ends flex min-w-0 gap-0.5 overflow-x-auto [scrollbar-width:none]"
      >
        {views.map(view => {
          // The field stands in the tab's place in the row and has the same key, so the order of
          // the views stays as it is.
          if (view.id === named) {
            return (
              <InlineTextField
                key={view.id}
                autoSelect
                label={translate("notesDb.viewName")}
                value={viewDisplayName(view)}
                className="w-36 flex-none"
                inputClassName="h-7 w-full rounded-sm bg-accent px-2 text-sm -outline-offset-2"
                onCommit={name => {
                  edits.onRename(view.id, name.trim())
                  return true
                }}
                onDone={() => setNamed(null)}
              />
            )
          }
          const isCurrent = view.id === current
          const name = viewDisplayName(view)
          // Set for just the one tab beside which the dragged tab would land. It becomes a thin
          // line at that tab's left or right edge.
          const marker = drag.marker?.id === view.id ? drag.marker : null
          return (
            <Menu
              key={view.id}
              open={menu === view.id}
              onOpenChange={open => setMenu(open ? view.id : null)}
            >
              {/* The menu belongs to the tab, but only a press on the current tab opens it. */}
              <MenuTrigger asChild>
                <button
                  ref={isCurrent ? showInRow : null}
                  type="button"
                  role="tab"
                  aria-selected={isCurrent}
                  data-drag-id={view.id}
                  onPointerDown={event => {
                    // Whether the menu opens is decided in the click handler, so the press must
                    // not do it by default.
                    event.preventDefault()
                    // This has to be noted at the press, because the menu may already be closed
                    // when the click arrives.
                    hadMenu.current = menu === view.id
                    drag.start(event, view.id)
                  }}
                  onClick={event => {
                    // The click at the end of a drag must neither choose the tab nor open its
                    // menu.
                    if (isDragClick(event)) return
                    // `detail` counts the clicks. A `dblclick` event would be lost when the list
                    // is drawn anew between them.
                    if (event.detail === 2) {
                      // On the current tab, the first click of a double click has opened the menu.
                      // A first click has `detail` 1 and opens it, the second has 2 and swaps it
                      // for the text field, and a third does nothing on the current tab.
                      setMenu(null)
                      setNamed(view.id)
                    } else if (!isCurrent) onSelect(view.id)
                    else if (event.detail < 2 && !hadMenu.current) setMenu(view.id)
                  }}
                  onKeyDown={event => {
                    // On the current tab these keys are left to the menu trigger. On another tab
                    // they choose the view, as a click does.
                    if (isCurrent || (event.key !== "Enter" && event.key !== " ")) return
                    event.preventDefault()
                    onSelect(view.id)
                  }}
                  className={classNames(
                    tabClass,
                    marker &&
                      `before:absolute before:inset-y-1 before:w-0.5 before:bg-primary ${marker.after ? "before:right-0" : "before:left-0"}`,
                  )}
                >
                  <LayoutIcon layout={view.layout} className="size-3.5 flex-none" />
                  <span className="truncate">{name}</span>
                </button>
              </MenuTrigger>
              <MenuContent
                aria-label={translate("notesDb.viewMenu", { name })}
                // The backdrop would catch the second press of a double click.
                backdrop={false}
              >
                <MenuItem onSelect={() => setNamed(view.id)}>
                  <Pencil aria-hidden />
                  {translate("notesDb.rename")}
                </MenuItem>
                <MenuItem onSelect={() => edits.onDuplicate(view.id)}>
                  <Copy aria-hidden />
                  {translate("notesDb.duplicate")}
                </MenuItem>
                <MenuSeparator />
                <MenuItem
                  destructive
                  disabled={views.length === 1}
                  onSelect={() => edits.onRemove(view.id)}
                >
                  <Trash2 aria-hidden />
                  {translate(views.length === 1 ? "notesDb.lastView" : "notesDb.deleteView")}
                </MenuItem>
              </MenuContent>
            </Menu>
          )
        })}
      </div>
      <Menu>
        <MenuTrigger asChild>
          <IconButton size="sm" label={translate("notesDb.newView")}>
            <Plus aria-hidden />
          </IconButton>
        </MenuTrigger>
        <MenuContent>
          {layouts.map(layout => (
            <MenuItem key={layout} onSelect={() => edits.onCreate(layout)}>
              <LayoutIcon layout={layout} />
              {layoutLabel(layout)}
            </MenuItem>
          ))}
        </MenuContent>
      </Menu>
    </div>
  )
}

/**
 * `edits` is passed again after the spread because the check narrows `props.edits` but not the
 * type of `props`, and EditableTabs requires it.
 */
export const ViewTabs = (props: ViewTabsProps) =>
  props.edits ? <EditableTabs {...props} edits={props.edits} /> : <ReadOnlyTabs {...props} />
