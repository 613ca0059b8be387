/** A database inside a note. It shows one of its views, and links to its page. */

import { ArrowUpRight, Ellipsis, Plus } from "lucide-react"
import { useRef, useState } from "react"
import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { databaseOf } from "#model/views/viewDefinitions.ts"
import { previewCountOf } from "#model/views/viewLayouts.ts"
import type { EmbedRendererProps } from "#outline/state/blockRegistries.ts"
import { useOutlineContext } from "#outline/state/outlineContext.ts"
import { Button } from "#shared/controls/Button.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Menu, MenuContent, MenuTrigger } from "#shared/controls/Menu.tsx"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { ViewTabs } from "../controls/ViewTabs.tsx"
import { NewInDatabaseDialog } from "../database/NewInDatabaseDialog.tsx"
import { databaseScope } from "../views/scopeFields.ts"
import { useDatabaseView, useQueryContext } from "../views/useDatabaseView.ts"
import { pickView } from "../views/viewLists.ts"
import { EmbedPreview, PreviewRowsMenu } from "./EmbedPreview.tsx"

/**
 * The definition is read from the database object on every render, the view is picked from it, and
 * useDatabaseView turns both into the preview that is drawn. A definition that can't be read
 * doesn't end the render early, since the hooks below have to run in the same order each time. The
 * missing source shows only in the markup.
 */
export const DatabaseEmbed = ({ object, blockId, viewId, rows }: EmbedRendererProps) => {
  useLanguage()
  // The host is the note around this block, not the database. Filters that refer to "this note"
  // are resolved against it, and the pane goes along with each dispatch.
  const { pane, objectId: hostId } = useOutlineContext()
  const [isAdding, setAdding] = useState(false)
  // The dialog for a new object gets this element as its place.
  const frame = useRef<HTMLDivElement>(null)
  const definition = databaseOf(object)
  // The stored view id may be of another type, so anything but a string is passed on as null and
  // pickView chooses. Picking a tab dispatches setEmbedView for the block, so the choice belongs
  // to this embed and not to the database.
  const view = definition && pickView(definition.views, typeof viewId === "string" ? viewId : null)
  const source = definition && databaseScope(definition)
  // The filters of the database itself come before those of the view, and an object has to pass
  // both. Without a definition the list is empty.
  const filters = [...(source?.fixed ?? []), ...(view?.filters ?? [])]
  // Undefined means that no number of rows was chosen. previewCountOf then gets no count for the
  // layout, and the menu marks its default entry.
  const count = typeof rows === "number" ? rows : undefined
  // A null scope stands for a missing definition, and "table" is then only a layout to count rows
  // by.
  const data = useDatabaseView(
    source?.scope ?? null,
    filters,
    view,
    useQueryContext(hostId, filters),
    previewCountOf(view?.layout ?? "table", count),
  )
  const { shown, total } = data.preview
  // The same button stands in the header and beside the text for an empty view. It is disabled
  // without a definition because the dialog is drawn only in the branch that has one, so a click
  // would have nothing to open.
  const newItem = (
    <Button size="sm" disabled={!definition} onClick={() => setAdding(true)}>
      <Plus aria-hidden className="size-3.5" />
      {translate("notesDb.newHere")}
    </Button>
  )
  return (
    <div
      ref={frame}
      data-database-embed=""
      data-widget=""
      data-object-view=""
      className="grid min-w-0 grid-cols-1 gap-2 rounded-lg p-3.5 font-sans text-sm shadow-[inset_0_0_0_1px_var(--border)]"
    >
      <header className="flex items-center gap-2">
        <ObjectIcon object={object} className={classIconColor(object.objectClassId)} />
        <ObjectLink
          objectId={object.id}
          className="min-w-0 truncate font-medium underline-offset-4 hover:underline"
        >
          {object.title}
        </ObjectLink>
        <ObjectLink
          objectId={object.id}
          aria-label={object.title}
          className="me-auto flex-none text-muted-foreground hover:text-foreground"
        >
          <ArrowUpRight aria-hidden className="size-3.5" />
        </ObjectLink>
        {newItem}
        <Menu>
          <MenuTrigger asChild>
            <IconButton label={translate("database.menu")}>
              <Ellipsis aria-hidden />
            </IconButton>
          </MenuTrigger>
          <MenuContent align="end">
            <PreviewRowsMenu blockId={blockId} rows={count} pane={pane} />
          </MenuContent>
        </Menu>
      </header>
      {definition && view ? (
        <>
          <ViewTabs
            views={definition.views}
            current={view.id}
            onSelect={id =>
              dispatch({ type: "setEmbedView", id: blockId, viewId: id }, undefined, pane)
            }
          />
          {total ? (
            <EmbedPreview data={data} layout={view.layout} />
          ) : (
            <div className="flex items-center gap-3 py-2 text-muted-foreground">
              {translate("database.empty")}
              {newItem}
            </div>
          )}
          <footer className="flex items-center gap-3 text-xs text-muted-foreground">
            <span className="me-auto">{translate("database.showing", { shown, total })}</span>
            <ObjectLink
              objectId={object.id}
              className="underline-offset-4 hover:text-foreground hover:underline"
            >
              {translate("database.openAll", { total })}
            </ObjectLink>
          </footer>
          {isAdding && (
            <NewInDatabaseDialog
              spec={definition}
              view={view}
              onClose={() => setAdding(false)}
              place={frame}
            />
          )}
        </>
      ) : (
        <p className="text-muted-foreground">{translate("database.missingSource")}</p>
      )}
    </div>
  )
}
