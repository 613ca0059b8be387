/** The templates for one kind of note: the user's own ones, and which of them new notes get. */
import { ChevronDown, Plus, Trash2 } from "lucide-react"
import * as RadioGroup from "radix-ui/radio-group"
import { type ReactNode, useState } from "react"
import { flushSync } from "react-dom"
import { closeSettingsDialog } from "#core/navigation/dialogs/dialogStores.ts"
import { navigateToHref, navigateToObject } from "#core/navigation/routes/router.ts"
import { officialTemplateFor, type TemplateChoice } from "#data/objects/definitionStores.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import {
  defaultTemplateChoice,
  defaultTemplates,
  ownTemplates,
  setDefaultTemplate,
} from "#data/objects/templateChoice.ts"
import { trashUndoably } from "#data/undo/trash.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { labelled } from "#model/i18n/punctuation.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { AlertDialog, AlertDialogAction, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Menu, MenuContent, MenuItem, MenuTrigger } from "#shared/controls/Menu.tsx"
import { openWhileMade } from "../page/openAndWrite.ts"
import { TemplateBadge } from "./TemplateBanner.tsx"
import { createTemplateFrom } from "./templateObjects.ts"

/**
 * Shows blocks as nested lists, calling itself for the children of a block, so each level is
 * indented once more. Only plain text is shown; a kind that starts with "h" gets a heavier font.
 * The index can be the key, as the items hold no state.
 */
const BodyPreview = ({ specs }: { readonly specs: readonly BlockSpec[] }) => (
  <ul className="grid grid-cols-1 gap-0.5 ps-4">
    {specs.map(({ content, kind, children }, index) => {
      // A block without visible text gets a faint dot in the list, so that its line doesn't
      // collapse.
      const text = contentPlainText(content).trim()
      return (
        <li key={index} className={kind?.startsWith("h") ? "font-medium" : undefined}>
          {text || <span className="opacity-60">·</span>}
          {children && <BodyPreview specs={children} />}
        </li>
      )
    })}
  </ul>
)

interface RowProps {
  /**
   * What the radio group reports when the row is chosen: "official", "blank" or the id of a
   * template. It must be unique within the group.
   */
  readonly value: TemplateChoice
  /** Identifies the row for styles and tests. */
  readonly mark: string
  /**
   * Plain text for the accessible name of the radio, since the label can be a tree of elements.
   */
  readonly name: string
  /**
   * Stands inside the label element, so a click on it chooses the row. A button within it, as in
   * the rows of the user's own templates, acts for itself and leaves the radio alone.
   */
  readonly label: ReactNode
  /**
   * Controls at the end of the row. They stand outside the label element, so pressing them doesn't
   * change the default.
   */
  readonly children?: ReactNode
}

/**
 * Works only inside a RadioGroup.Root, which holds the chosen value; the row has no state of its
 * own.
 */
const Row = ({ value, mark, name, label, children }: RowProps) => (
  <div data-template-row={mark} className="flex min-h-10 items-center pe-1.5">
    {/* biome-ignore lint/a11y/noLabelWithoutControl: The radio is a button that it labels. */}
    <label className="flex min-w-0 flex-1 items-center gap-2.5 self-stretch ps-3">
      <RadioGroup.Item
        value={value}
        aria-label={translate("templates.defaultOf", { name })}
        title={translate("templates.default")}
        className="size-4 flex-none rounded-full border-[1.5px] border-control aria-checked:border-[5px] aria-checked:border-primary"
      />
      {label}
    </label>
    {children}
  </div>
)

/**
 * The title does more than name the list: it joins the accessible name of the radio group, and
 * with it the general hint and the link to all templates are left out.
 */
interface TemplatesProps {
  readonly templateKey: string
  /** Names the kind of note, where several lists are shown. */
  readonly title?: string
}

/**
 * Closes the settings first, as the list can be shown in them and they would cover the opened
 * template.
 */
const openTemplate = (objectId: string): void => {
  closeSettingsDialog()
  navigateToObject(objectId)
}

/**
 * Must be called within the event, as the next keys are text for the template. Shows the reason if
 * it can't be created.
 */
export const openNewTemplate = async (making: Promise<ObjectRecord>): Promise<void> => {
  // Passes on a promise of the id, so the page can be opened while the template is still being
  // created.
  const creation = making.then(({ id }) => id)
  try {
    // Nothing is awaited before this call, so it still runs within the event that called the
    // function. An await further up would break that rule.
    await openWhileMade(translate("templates.myTemplate"), creation)
  } catch (error) {
    toastFailure(error)
  }
}

/**
 * With an official template there are two ways to start, so the button opens a menu. Without one,
 * only the blank start is left, and the button creates it directly.
 */
const NewTemplateButton = ({ templateKey }: { readonly templateKey: string }) => {
  const official = officialTemplateFor(templateKey)
  const create = (choice: TemplateChoice) => {
    // Closed at once, since an open dialog keeps the focus.
    flushSync(closeSettingsDialog)
    // The creation starts here without being awaited; its promise goes straight on, so
    // openNewTemplate is still called during the click.
    void openNewTemplate(createTemplateFrom(templateKey, choice))
  }
  const look = (
    <>
      <Plus aria-hidden className="size-3.5" />
      {translate("templates.new")}
    </>
  )
  if (!official) {
    return (
      <Button size="sm" onClick={() => create("blank")}>
        {look}
      </Button>
    )
  }
  return (
    <Menu>
      <MenuTrigger asChild>
        <Button size="sm">{look}</Button>
      </MenuTrigger>
      <MenuContent align="end">
        <MenuItem onSelect={() => create("official")}>
          {translate("templates.copyOfficial", { name: official.name })}
        </MenuItem>
        <MenuItem onSelect={() => create("blank")}>{translate("templates.newBlank")}</MenuItem>
      </MenuContent>
    </Menu>
  )
}

/**
 * Puts the official template, the user's own ones and the blank one into a single radio group, so
 * exactly one kind of start can be the default. A choice goes to setDefaultTemplate and is read
 * back from the store instead of being kept here.
 */
export const Templates = ({ templateKey: key, title }: TemplatesProps) => {
  // The result isn't used. The subscription renders the list again when objects change, since
  // ownTemplates is called during rendering and wouldn't notice a new, renamed or trashed template
  // by itself.
  useOutlineStore(({ objects }) => objects)
  // The radio group is controlled by this value, so a click marks another row only once the stored
  // default has changed.
  const usual = useStateStore(defaultTemplates.store, () => defaultTemplateChoice(key))
  const [isOfficialShown, setOfficialShown] = useState(false)
  // The template whose deletion waits for an answer, or null if no question is open. The title is
  // kept along with the id because the question names it.
  const [pending, setPending] = useState<{ id: string; title: string } | null>(null)
  const official = officialTemplateFor(key)
  // Names the radio group for screen readers. Where several lists are shown, the title is added to
  // it, so that the groups can be told apart.
  const choice = translate("templates.defaultTemplate")
  return (
    <section data-templates={key} className="mt-7 text-sm">
      <div className="mb-2 flex items-center gap-3">
        <div className="me-auto">
          <h3 className="font-medium">{title ?? translate("templateKinds.page")}</h3>
          {!title && (
            <p className="text-compact text-muted-foreground">{translate("templates.hint")}</p>
          )}
        </div>
        <NewTemplateButton templateKey={key} />
      </div>
      <RadioGroup.Root
        aria-label={title ? labelled(choice, title) : choice}
        value={usual}
        onValueChange={chosen => void setDefaultTemplate(key, chosen)}
        className="rounded-lg bg-meta shadow-selected"
      >
        {official && (
          <Row
            value="official"
            mark="official"
            name={official.name}
            label={
              <>
                <span className="truncate">{official.name}</span>
                <TemplateBadge>{translate("templates.official")}</TemplateBadge>
              </>
            }
          >
            <Button
              size="sm"
              look="quiet"
              aria-expanded={isOfficialShown}
              onClick={() => setOfficialShown(!isOfficialShown)}
            >
              {translate(isOfficialShown ? "templates.showLess" : "templates.view")}
              <ChevronDown
                aria-hidden
                className={`size-3.5 transition-transform ${isOfficialShown ? "rotate-180" : ""}`}
              />
            </Button>
          </Row>
        )}
        {official && isOfficialShown && (
          <div className="pb-2.5 pe-3 ps-6 text-compact text-muted-foreground">
            <BodyPreview specs={official.blocks} />
          </div>
        )}
        {ownTemplates(key).map(template => (
          <Row
            key={template.id}
            value={template.id}
            mark={template.title}
            name={template.title}
            label={
              <button
                type="button"
                title={translate("templates.edit")}
                className="min-w-0 truncate underline-offset-4 hover:underline"
                onClick={() => openTemplate(template.id)}
              >
                {template.title}
              </button>
            }
          >
            <IconButton
              label={translate("templates.delete", { name: template.title })}
              onClick={() => setPending(template)}
            >
              <Trash2 aria-hidden />
            </IconButton>
          </Row>
        ))}
        <Row
          value="blank"
          mark="blank"
          name={translate("templates.blank")}
          label={translate("templates.blank")}
        />
      </RadioGroup.Root>
      {!title && (
        <button
          type="button"
          className="mt-2.5 text-compact text-muted-foreground underline-offset-4 hover:text-foreground hover:underline"
          onClick={() => {
            // The link can be pressed inside the settings dialog, which has to be gone before the
            // page with all templates appears.
            closeSettingsDialog()
            navigateToHref("/templates")
          }}
        >
          {translate("templates.manageAll")}
        </button>
      )}
      {pending && (
        <AlertDialog
          open
          onOpenChange={isOpen => !isOpen && setPending(null)}
          title={translate("templates.confirmDelete", { name: pending.title })}
          description={translate("templates.confirmDeleteBody")}
        >
          <AlertDialogCancel>{translate("templates.cancel")}</AlertDialogCancel>
          <AlertDialogAction
            look="destructive"
            onClick={() => void trashUndoably(pending.id).catch(showSaveFailure)}
          >
            {translate("templates.deleteAction")}
          </AlertDialogAction>
        </AlertDialog>
      )}
    </section>
  )
}
