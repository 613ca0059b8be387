/**
 * Inserts a template at the caret. Block templates are listed first, those for whole notes on
 * request.
 */
import { FileText, SquareDashed } from "lucide-react"
import { useRef, useState } from "react"
import { flushSync } from "react-dom"
import { navigateToHref } from "#core/navigation/routes/router.ts"
import { mediaInsertStore, reportMediaError } from "#data/assets/importFiles.ts"
import { loadTemplateBody } from "#data/objects/templateChoice.ts"
import { expectCaret } from "#editor/nextWord/comingCaret.ts"
import { existingNote } from "#editor/nextWord/typedText.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { translate } from "#model/i18n/translate.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import {
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
  CommandResults,
} from "#shared/controls/CommandList.tsx"
import { Dialog, DialogContent } from "#shared/controls/Dialog.tsx"
import { insertTemplateAt, type TemplateInsertItem, templateInsertItems } from "./insertTemplate.ts"

/**
 * The target is both the place for the insertion and the open state of the dialog. Setting it to
 * null loses the place, so whoever needs it must read it first.
 */
const close = (): void => mediaInsertStore.setState({ templateTarget: null })

/**
 * Closes the dialog, loads the chosen template and inserts it at the place that was stored when
 * the dialog opened. The order matters: read the target, close, expect the caret, and only then
 * wait for the load.
 */
const insert = async ({ scope, choice }: TemplateInsertItem): Promise<void> => {
  const target = mediaInsertStore.getState().templateTarget
  // An open dialog keeps the focus, so the closing is rendered at once, before the caret is
  // prepared in the note.
  flushSync(close)
  // A second choice that comes after the target was cleared ends here and inserts nothing.
  if (!target) return
  const { objectId, part } = target
  const note = existingNote(objectId, part)
  // Made before the load and asked after it, so that insertTemplateAt is told whether this is
  // still the last caret expected.
  const caret = expectCaret(note)
  try {
    const blocks = await loadTemplateBody(scope, choice)
    // Rendered synchronously, so the new blocks are on the page before the event goes out and the
    // editing state is checked.
    flushSync(() => insertTemplateAt(target, blocks, caret.isLast()))
    // The scope tells how the template was used, so it is "block" even for a template meant for
    // whole notes. The item's own scope only serves to load the body.
    emitEvent("template.applied", { objectId, scope: "block" })
  } catch (error) {
    // The error isn't thrown on, so the check of the caret below also runs after a failed load.
    reportMediaError(error)
  }
  // Reached after success and failure alike: if nothing is being edited by now, the expected caret
  // would otherwise stay pending.
  if (!outlineStore.getState().editing) caret.leave()
}

const Items = ({ items }: { readonly items: readonly TemplateInsertItem[] }) =>
  items.map(item => (
    <CommandItem key={item.key} value={item.key} onSelect={() => void insert(item)}>
      {item.group === "block" ? <SquareDashed aria-hidden /> : <FileText aria-hidden />}
      <span className="truncate">{item.name}</span>
      <span className="row-hint">{item.hint}</span>
    </CommandItem>
  ))

/**
 * The query is applied by templateInsertItems. The command list's own filter is therefore switched
 * off with shouldFilter, as it would sift the rows a second time by its own rules.
 */
const TemplateList = () => {
  const [query, setQuery] = useState("")
  const [isAllShown, setAllShown] = useState(false)
  const field = useRef<HTMLInputElement>(null)
  // Subscribes to the objects, so the list follows templates that are added, renamed or removed
  // while the dialog is open.
  const objects = useOutlineStore(state => state.objects)
  const items = templateInsertItems(objects.values(), query)
  const blocks = items.filter(({ group }) => group === "block")
  const pages = items.filter(({ group }) => group === "page")
  // Spaces alone are no search: page templates stay behind their button, and a missing block
  // template is explained with a hint instead of "none found". A real search shows matching page
  // templates without the button.
  const isSearch = query.trim() !== ""
  return (
    <>
      <CommandList shouldFilter={false} label={translate("templateInsert.search")}>
        <CommandInput
          ref={field}
          value={query}
          onValueChange={setQuery}
          placeholder={translate("templateInsert.placeholder")}
        />
        <CommandResults label={translate("templateInsert.list")}>
          <CommandGroup heading={translate("templateKinds.block")}>
            <Items items={blocks} />
          </CommandGroup>
          {!blocks.length && (
            <p className="px-3 py-2 text-compact text-muted-foreground">
              {isSearch ? (
                translate("templateInsert.none")
              ) : (
                <>
                  <span className="block font-medium">{translate("templateInsert.noBlock")}</span>
                  {translate("templateInsert.noBlockHint")}
                </>
              )}
            </p>
          )}
          {(isAllShown || isSearch) && pages.length > 0 && (
            <CommandGroup heading={translate("templateKinds.page")}>
              <Items items={pages} />
            </CommandGroup>
          )}
        </CommandResults>
      </CommandList>
      {/* Outside of the list, in which Enter would choose a row instead of pressing the button. */}
      <footer className="flex gap-2 border-t border-border p-1.5">
        {!isAllShown && !isSearch && pages.length > 0 && (
          <Button
            size="sm"
            look="quiet"
            onClick={() => {
              setAllShown(true)
              // The button disappears, so the field gets the focus, and keys move through the new
              // rows.
              field.current?.focus()
            }}
          >
            {translate("templateInsert.showPages", { count: pages.length })}
          </Button>
        )}
        <Button
          size="sm"
          look="quiet"
          className="ms-auto"
          onClick={() => {
            // The dialog stays open as long as a target is set, so the target is cleared before
            // the page changes.
            close()
            navigateToHref("/templates")
          }}
        >
          {translate("templates.manageAll")}
        </Button>
      </footer>
    </>
  )
}

export const TemplateInsertDialog = () => {
  // Only the presence of a target matters here; insert reads the target itself from the store.
  const isOpen = useStateStore(mediaInsertStore, ({ templateTarget }) => templateTarget !== null)
  return (
    <Dialog open={isOpen} onOpenChange={open => !open && close()}>
      <DialogContent
        plain
        place="top"
        title={translate("templateInsert.title")}
        description={translate("templateInsert.hint")}
      >
        <TemplateList />
      </DialogContent>
    </Dialog>
  )
}
