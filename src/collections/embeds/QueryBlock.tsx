/** A live list of notes inside a note, with its filters above it. */
import { Ellipsis } from "lucide-react"
import { useState } from "react"
import type { BlockProps } from "#model/blocks/block.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { defaultPreviewCount } from "#model/kinds/embedDisplay.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import type { DatabaseView } from "#model/views/viewDefinitions.ts"
import { useOutlineContext } from "#outline/state/outlineContext.ts"
import { Button } from "#shared/controls/Button.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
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
import { FilterBar } from "../controls/FilterBar.tsx"
import { PreviewRowsMenu } from "../controls/PreviewRowsMenu.tsx"
import { everything, filterFields, scopeProperties, sortFields } from "../views/scopeFields.ts"
import { useDatabaseView, useQueryContext } from "../views/useDatabaseView.ts"
import { LayoutIcon, layoutLabel, layouts } from "../views/viewLabels.tsx"
import { EmbedPreview } from "./EmbedPreview.tsx"
import { parseQuerySpec, type QuerySpec, viewOfQuery } from "./querySpec.ts"
import { SaveQueryDialog } from "./SaveQueryDialog.tsx"

/** More than these belong on a page of their own. */
const mostShown = 200

interface QueryBlockProps {
  readonly id: string
  readonly props: BlockProps | undefined
}

export const QueryBlock = ({ id, props }: QueryBlockProps) => {
  useLanguage()
  const { pane, objectId } = useOutlineContext()
  const [opening, setOpening] = useState<number | null>(null)
  const [isAllShown, setAllShown] = useState(false)
  const [isSaving, setSaving] = useState(false)
  const spec = parseQuerySpec(props?.query)
  const { filters, sorts, layout } = spec
  const rows = typeof props?.rows === "number" ? props.rows : undefined
  const properties = scopeProperties(everything, filters)
  const data = useDatabaseView(
    everything,
    filters,
    viewOfQuery(spec),
    useQueryContext(objectId, filters),
    isAllShown ? mostShown : defaultPreviewCount(layout, rows),
  )
  const { shown, total } = data.preview
  const change = (patch: Partial<QuerySpec>) =>
    dispatch({ type: "setQuery", id, query: { ...spec, ...patch } }, undefined, pane)
  const fields = filterFields(everything, properties, true)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: A press in here selects no blocks.
    <div
      data-query-block={id}
      data-object-view=""
      onMouseDown={event => event.stopPropagation()}
      className="my-1.5 grid min-w-0 gap-2.5 rounded-lg p-3.5 text-sm shadow-[inset_0_0_0_1px_var(--border)]"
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
            sortFields={sortFields(everything, properties)}
            properties={properties}
            inNote
            opening={opening}
            onOpened={() => setOpening(null)}
            onFilters={next => {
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
              onValueChange={next => change({ layout: next as DatabaseView["layout"] })}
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
              onSelect={() => dispatch({ type: "delete", ids: [id] }, undefined, pane)}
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
        <SaveQueryDialog blockId={id} spec={spec} pane={pane} onClose={() => setSaving(false)} />
      )}
    </div>
  )
}
