/** A list of notes inside a note, which stays up to date. Its filters are above it. */

import { Ellipsis } from "lucide-react"
import { useRef, useState } from "react"
import type { BlockProps } from "#model/blocks/block.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classIds, notesPageOf } from "#model/objects/builtinClasses.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import {
  type DatabaseDefinition,
  type DatabaseView,
  listedClassIds,
  parseView,
  type ViewFilter,
  type ViewSort,
} from "#model/views/viewDefinitions.ts"
import type { ViewLayout } from "#model/views/viewLayouts.ts"
import { previewCountOf } from "#model/views/viewLayouts.ts"
import { deleteWithNotice } from "#outline/commands/undoNotice.ts"
import { useOutlineContext } from "#outline/state/outlineContext.ts"
import { Button } from "#shared/controls/Button.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { TextField } from "#shared/controls/Field.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { useKeptText } from "#shared/controls/keptFields.ts"
import {
  Menu,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"
import { isRecord } from "#shared/lib/isRecord.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { FilterBar } from "../controls/FilterBar.tsx"
import { createDatabase } from "../database/createDatabase.ts"
import { filterFields, sortFields } from "../views/fieldChoices.ts"
import { allNotesScope, isDateFilter, namesClasses, scopeProperties } from "../views/scopeFields.ts"
import { useDatabaseView, useQueryContext } from "../views/useDatabaseView.ts"
import { LayoutIcon, layoutLabel, layouts } from "../views/viewLabels.tsx"
import { EmbedPreview, PreviewRowsMenu } from "./EmbedPreview.tsx"

// The query of a block is a view of all notes that is stored in the note itself

interface QuerySpec {
  readonly filters: readonly ViewFilter[]
  readonly sorts: readonly ViewSort[]
  readonly layout: ViewLayout
  /**
   * The key is left out, rather than set to undefined, when the query names no columns.
   */
  readonly columns?: readonly string[]
}

/**
 * Last changed first. This also replaces an empty list of sorts, so a query is never without an
 * order.
 */
const defaultSorts: readonly ViewSort[] = [{ field: "updated", desc: true }]

export const parseQuerySpec = (stored: unknown): QuerySpec => {
  // The id and group come after the spread so that they win over stored ones: a query is never
  // grouped. Anything that isn't a record, or that parseView refuses, ends up as the plain table
  // below.
  const view = isRecord(stored) ? parseView({ ...stored, id: "query", group: "none" }) : null
  if (!view) return { filters: [], sorts: defaultSorts, layout: "table" }
  // Only these four are taken over, so other parts of a view, such as its widths, don't get into
  // the query.
  const { filters, sorts, layout, columns } = view
  return {
    filters,
    sorts: sorts.length ? sorts : defaultSorts,
    layout,
    ...(columns && { columns }),
  }
}

/** The query as a view, without its filters: these are passed on separately. */
const viewOfQuery = ({ sorts, layout, columns }: QuerySpec): DatabaseView => ({
  id: "query",
  layout,
  filters: [],
  sorts,
  group: "none",
  ...(columns && { columns }),
})

/** A database that shows the same notes as the query, also on its own page, where "this note" is none. */
export const querySpecToDatabase = (spec: QuerySpec, noteId: string): DatabaseDefinition => {
  const listed = listedClassIds()
  // A query shows tasks only if it names them.
  const unnamed = listed.filter(id => notesPageOf(id) === "listed")
  // Only the first filter that names types becomes the source. A second one stays an ordinary
  // filter, so that both still apply.
  const named = spec.filters.find(namesClasses)
  // Types that are no longer listed are dropped: a known type and a deleted one leave just the
  // known one. If none is left, the fallback is the same as for a query that names no types.
  const wanted = named?.values.filter(id => listed.includes(id)) ?? []
  return {
    classIds: wanted.length ? wanted : unnamed,
    filters: spec.filters.flatMap(filter => {
      // This compares the object itself, so just the filter that became the source is left out,
      // even if another one has the same content.
      if (filter === named) return []
      // Date filters go over unchanged. They have to be sorted out first, because the next step
      // needs a list of values.
      if (isDateFilter(filter)) return filter
      return { ...filter, values: filter.values.map(id => (id === "@this" ? noteId : id)) }
    }),
    views: [{ ...viewOfQuery(spec), id: "all" }],
  }
}

// Turns a query into a database. The block then shows that database

interface SaveQueryDialogProps {
  readonly blockId: string
  readonly spec: QuerySpec
  readonly pane: string
  /** The note that the query means by "this note". */
  readonly noteId: string
  readonly onClose: () => void
}

/**
 * The database is created first, and only then is the block switched to it, since the switch needs
 * the new id. If creating fails, the query stays in the note and the dialog stays open with the
 * name in it.
 */
const SaveQueryDialog = ({ blockId, spec, pane, noteId, onClose }: SaveQueryDialogProps) => {
  const [name, setName] = useState("")
  const [isTaken, setTaken] = useState(false)
  const [isSaving, setSaving] = useState(false)
  const field = useRef<HTMLInputElement>(null)
  // The key contains the block id, so that names typed for different queries are kept apart.
  const forgetText = useKeptText(field, `query ${blockId}`)
  // Only the cancel button and a successful save forget the typed name. Closing the dialog in
  // another way just calls onClose.
  const cancel = () => {
    forgetText()
    onClose()
  }
  // A name of nothing but spaces counts as empty.
  const canSave = name.trim() !== "" && !isSaving
  const save = async () => {
    // The Enter key gets here without the button, so its disabled state isn't enough to stop an
    // empty name or a second save while the first is running.
    if (!canSave) return
    setSaving(true)
    try {
      const database = await createDatabase(name, querySpecToDatabase(spec, noteId))
      // No database and no error is taken to mean that the name is in use, and the field says so.
      // Errors go to a toast instead.
      if (database) {
        forgetText()
        dispatch({ type: "queryToEmbed", id: blockId, databaseId: database.id }, undefined, pane)
        showToast(translate("query.saved", { name: database.title }))
        onClose()
        // Returning here skips the reset at the end, which is for a dialog that stays open.
        return
      }
      setTaken(true)
    } catch (error) {
      toastFailure(error)
    }
    // Reached after a taken name and after an error, so that the user can try again.
    setSaving(false)
  }
  return (
    <Dialog open onOpenChange={isOpen => !isOpen && onClose()}>
      <DialogContent
        width="sm"
        title={translate("query.saveAsDatabase")}
        description={translate("query.saveHint")}
        actions={
          <>
            <Button onClick={cancel}>{translate("dataMenu.cancel")}</Button>
            <Button look="primary" disabled={!canSave} onClick={() => void save()}>
              {translate("query.save")}
            </Button>
          </>
        }
      >
        <TextField
          ref={field}
          label={translate("query.dbName")}
          error={isTaken ? translate("query.nameTaken") : undefined}
          value={name}
          onChange={event => {
            setName(event.target.value)
            // The message was about the previous name, so it goes away with the first edit.
            setTaken(false)
          }}
          onKeyDown={event => {
            // While text is being composed with an input method, Enter accepts the suggestion and
            // must not save.
            if (event.key === "Enter" && !isComposingKey(event.nativeEvent)) void save()
          }}
        />
      </DialogContent>
    </Dialog>
  )
}

/** A query with more rows belongs on a page of its own. */
const mostShown = 200

interface QueryBlockProps {
  readonly id: string
  /**
   * The stored properties are unchecked, so the query and the number of rows are validated on each
   * render.
   */
  readonly props: BlockProps | undefined
}

/**
 * The query lives in the block alone. Each change is dispatched and comes back through props, so
 * there is no local copy that could differ from the note. Local state covers only what needn't be
 * stored: the filter to open, whether more rows are shown, and the dialog.
 */
export const QueryBlock = ({ id, props }: QueryBlockProps) => {
  useLanguage()
  const { pane, objectId } = useOutlineContext()
  const isTemplate = useOutlineStore(
    ({ objects }) => objects.get(objectId)?.objectClassId === classIds.template,
  )
  const [opening, setOpening] = useState<number | null>(null)
  const [isAllShown, setAllShown] = useState(false)
  const [isSaving, setSaving] = useState(false)
  const spec = parseQuerySpec(props?.query)
  const { filters, sorts, layout } = spec
  // Undefined leaves the number of rows to the default for the layout.
  const rows = typeof props?.rows === "number" ? props.rows : undefined
  const properties = scopeProperties(allNotesScope, filters)
  // The filters go in separately from the view. Showing more raises the limit to 200 rows at most:
  // of 350 notes, 200 are then drawn, and the footer still gives both numbers.
  const data = useDatabaseView(
    allNotesScope,
    filters,
    viewOfQuery(spec),
    useQueryContext(objectId, filters),
    isAllShown ? mostShown : previewCountOf(layout, rows),
  )
  const { shown, total } = data.preview
  // The patch is merged into the parsed query and the whole is stored, so changing only the layout
  // keeps the filters, sorts and columns. Parts of the stored value that parsing dropped are gone
  // after the first change.
  const change = (patch: Partial<QuerySpec>) =>
    dispatch({ type: "setQuery", id, query: { ...spec, ...patch } }, undefined, pane)
  const fields = filterFields(allNotesScope, properties, true)
  return (
    <div
      data-query-block={id}
      data-widget=""
      data-object-view=""
      className="my-1 grid min-w-0 grid-cols-1 gap-2.5 rounded-lg p-3.5 font-sans text-sm shadow-[inset_0_0_0_1px_var(--border)]"
    >
      <header className="flex items-start gap-1.5">
        <span className="flex h-7 flex-none items-center font-medium touch:h-11">
          {translate("query.label")}
        </span>
        <div className="-my-1.5 me-auto min-w-0 flex-1">
          <FilterBar
            filters={filters}
            sorts={sorts}
            fields={fields}
            sortFields={sortFields(allNotesScope, properties)}
            properties={properties}
            inNote
            opening={opening}
            onOpened={() => setOpening(null)}
            onFilters={next => {
              // A longer list means that a filter was added at the end, and its editor should open
              // at once. Other changes leave this alone.
              if (next.length > filters.length) setOpening(next.length - 1)
              change({ filters: next })
            }}
            onSorts={next => next.length && change({ sorts: next })}
          />
        </div>
        <Menu>
          <MenuTrigger asChild>
            <IconButton label={translate("query.menu")}>
              <Ellipsis aria-hidden />
            </IconButton>
          </MenuTrigger>
          <MenuContent align="end">
            <MenuLabel>{translate("notesDb.layout")}</MenuLabel>
            <MenuRadioGroup
              value={layout}
              onValueChange={next => change({ layout: next as ViewLayout })}
            >
              {layouts.map(each => (
                <MenuRadioItem key={each} value={each}>
                  <LayoutIcon layout={each} />
                  {layoutLabel(each)}
                </MenuRadioItem>
              ))}
            </MenuRadioGroup>
            <MenuSeparator />
            <PreviewRowsMenu blockId={id} rows={rows} pane={pane} />
            <MenuSeparator />
            <MenuItem onSelect={() => setSaving(true)}>
              {translate("query.saveAsDatabase")}
            </MenuItem>
            <MenuItem
              destructive
              onSelect={() => deleteWithNotice({ type: "delete", ids: [id] }, pane)}
            >
              {translate("query.delete")}
            </MenuItem>
          </MenuContent>
        </Menu>
      </header>
      {total ? (
        <EmbedPreview data={data} layout={layout} />
      ) : (
        <p className="py-1 text-muted-foreground">{translate("query.empty")}</p>
      )}
      {total > 0 && (
        <footer className="flex min-h-7 items-center gap-3 text-xs text-muted-foreground">
          {shown < total
            ? translate("database.showing", { shown, total })
            : translate("query.count", { count: formatNumber(total) })}
          {(isAllShown || shown < total) && (
            <Button size="sm" look="quiet" onClick={() => setAllShown(!isAllShown)}>
              {isAllShown
                ? translate("query.showLess")
                : total > mostShown
                  ? translate("query.showMax", { count: mostShown })
                  : translate("query.showAll", { count: total })}
            </Button>
          )}
        </footer>
      )}
      {isSaving && (
        <SaveQueryDialog
          blockId={id}
          spec={spec}
          pane={pane}
          // In a template it goes on meaning the note that is made from it.
          noteId={isTemplate ? "@this" : objectId}
          onClose={() => setSaving(false)}
        />
      )}
    </div>
  )
}
