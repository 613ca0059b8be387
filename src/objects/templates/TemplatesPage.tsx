/** All templates: those for blocks, and those for new notes of each kind. */
import { Ellipsis, Plus } from "lucide-react"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { navigateToObject } from "#core/navigation/routes/router.ts"
import { useStoredClasses } from "#data/objects/definitionStores.ts"
import { blockTemplates } from "#data/objects/templateChoice.ts"
import { trashWithNotice } from "#data/undo/trash.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classLabelWithUnit } from "#model/objects/classLabels.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { Menu, MenuContent, MenuItem, MenuTrigger } from "#shared/controls/Menu.tsx"
import { EmptyState } from "#shared/controls/Placeholders.tsx"
import { useNotePreview } from "#shared/objectDisplay/notePreview.ts"
import { openNewTemplate, Templates } from "./Templates.tsx"
import { allTemplateKeys, createBlockTemplate } from "./templateObjects.ts"

/**
 * One block template: its title as a link to the note, a preview of its lines below, and a menu to
 * open or trash it. The props are the record itself, spread by BlockTemplates, so a renamed or
 * changed template reaches the row as new props.
 */
const BlockTemplateRow = ({ id, title, lastUpdated }: ObjectRecord) => {
  // The preview may not be there yet. The empty list then leaves the second line blank, and the
  // title and menu still work. Several lines are joined with a dot, so "Goals" and "Notes" show as
  // "Goals · Notes".
  const lines = useNotePreview(id, lastUpdated) ?? []
  // Returns the promise instead of handling it, so that the menu item can pass a failure to
  // toastFailure.
  const throwAway = () => trashWithNotice(id, translate("templatesPage.trashed", { name: title }))
  return (
    <li
      data-block-template={title}
      className="flex min-h-12 items-center gap-2.5 py-1.5 ps-3.5 pe-1.5"
    >
      <span className="me-auto grid min-w-0">
        <ObjectLink objectId={id} className="truncate underline-offset-4 hover:underline">
          {title}
        </ObjectLink>
        <span className="truncate text-compact text-muted-foreground">
          {lines.map(({ text }) => text).join(" · ")}
        </span>
      </span>
      <Menu>
        <MenuTrigger asChild>
          <IconButton label={translate("templatesPage.more", { name: title })}>
            <Ellipsis aria-hidden />
          </IconButton>
        </MenuTrigger>
        <MenuContent align="end">
          <MenuItem onSelect={() => navigateToObject(id)}>{translate("templates.edit")}</MenuItem>
          <MenuItem destructive onSelect={() => void throwAway().catch(toastFailure)}>
            {translate("templatesPage.delete")}
          </MenuItem>
        </MenuContent>
      </Menu>
    </li>
  )
}

/**
 * Subscribes to nothing itself. It takes no props and is rendered again together with
 * TemplatesPage, whose hooks keep this list up to date.
 */
const BlockTemplates = () => {
  const templates = blockTemplates()
  // The empty list makes createBlockTemplate fill in blankSpecs, so that a new template has
  // something to type in. The title goes through uniqueTitle there, so a second new template
  // doesn't get the title of the first. The promise is handed over unawaited, and openNewTemplate
  // deals with the result.
  const create = () =>
    void openNewTemplate(createBlockTemplate(translate("templateKinds.newBlock"), []))
  return (
    <section data-block-templates="" className="mt-8">
      <div className="mb-2.5 flex items-end gap-3">
        <div className="me-auto">
          <h2 className="text-base/6 font-semibold">{translate("templateKinds.block")}</h2>
          <p className="text-muted-foreground">{translate("templatesPage.blockHint")}</p>
        </div>
        <Button size="sm" onClick={create}>
          <Plus aria-hidden className="size-3.5" />
          {translate("templatesPage.newBlock")}
        </Button>
      </div>
      {templates.length ? (
        <ul className="rounded-lg bg-meta shadow-selected">
          {templates.map(template => (
            <BlockTemplateRow key={template.id} {...template} />
          ))}
        </ul>
      ) : (
        <EmptyState className="py-1">{translate("templateInsert.noBlockHint")}</EmptyState>
      )}
    </section>
  )
}

/**
 * The three hooks are called for their subscriptions, and their results are dropped. The texts,
 * block templates and template keys below come from plain function calls, which wouldn't render
 * the page again by themselves.
 */
export const TemplatesPage = () => {
  useLanguage()
  // Selects the map of objects and not the whole state, so the page follows changes to notes, such
  // as a new, renamed or trashed template, without depending on the rest of the outline state.
  useOutlineStore(({ objects }) => objects)
  // The user's own types add keys to allTemplateKeys, so the sections below have to follow changes
  // to the stored classes too.
  useStoredClasses()
  return (
    <div data-templates-page="" className="text-sm">
      <h1 className="page-title">{translate("templatesPage.title")}</h1>
      <p className="page-intro">{translate("templatesPage.intro")}</p>
      <BlockTemplates />
      <section data-page-templates="" className="mt-10">
        <h2 className="text-base/6 font-semibold">{translate("templateKinds.page")}</h2>
        <p className="text-muted-foreground">{translate("templatesPage.pageHint")}</p>
        {allTemplateKeys().map(key => (
          <Templates key={key} templateKey={key} title={classLabelWithUnit(key)} />
        ))}
      </section>
    </div>
  )
}
