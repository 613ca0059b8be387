/** A banner on the page of a template. It says what the template is for, and can change that. */

import { type ReactNode, useState } from "react"
import { officialTemplateFor } from "#data/objects/definitionStores.ts"
import {
  defaultTemplateChoice,
  defaultTemplates,
  setDefaultTemplate,
} from "#data/objects/templateChoice.ts"
import { translate } from "#model/i18n/translate.ts"
import { classLabelWithUnit } from "#model/objects/classLabels.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { isBlockTemplate } from "#model/objects/templateKeys.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { AlertDialog, AlertDialogAction, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"
import { Button } from "#shared/controls/Button.tsx"
import { noteBannerClass } from "#shared/controls/InlineAlert.tsx"
import { Menu, MenuContent, MenuItem, MenuTrigger } from "#shared/controls/Menu.tsx"
import { showToast } from "#shared/lib/toasts.ts"
import { allTemplateKeys, setTemplateFor } from "./templateObjects.ts"

/**
 * Exported since the switch dialog and the template lists show it too. With flex-none it keeps its
 * full width while a long name beside it is truncated.
 */
export const TemplateBadge = ({ children }: { readonly children: ReactNode }) => (
  <span className="flex-none rounded-[5px] bg-background px-1.5 py-0.5 text-xs font-medium text-muted-foreground shadow-[inset_0_0_0_1px_var(--border)]">
    {children}
  </span>
)

/**
 * Turns a block template into one for a kind of note. The key chosen in the menu goes to
 * setTemplateFor, the same call with which PageTemplateBanner goes the opposite way by passing
 * "block".
 */
const BlockTemplateBanner = ({ id }: ObjectRecord) => {
  const use = async (key: string) => {
    // The toast says that the change has happened, so it must wait for the result and is left out
    // if that is falsy.
    if (!(await setTemplateFor(id, key))) return
    showToast(translate("templateBanner.nowPage", { type: classLabelWithUnit(key) }))
  }
  return (
    <div data-template-banner="block" className={noteBannerClass}>
      <TemplateBadge>{translate("templateKinds.block")}</TemplateBadge>
      <span className="me-auto">{translate("templateBanner.blockUse")}</span>
      <Menu>
        <MenuTrigger asChild>
          <Button size="sm" look="outline">
            {translate("templateBanner.toPage")}
          </Button>
        </MenuTrigger>
        <MenuContent align="end">
          {allTemplateKeys().map(key => (
            <MenuItem key={key} onSelect={() => void use(key)}>
              {classLabelWithUnit(key)}
            </MenuItem>
          ))}
        </MenuContent>
      </Menu>
    </div>
  )
}

/**
 * Compares the default choice of the template's kind with its own id. The result decides the
 * sentence shown, whether the button for making it the default appears, and whether a change to a
 * block template asks first.
 */
const PageTemplateBanner = ({ id, properties }: ObjectRecord) => {
  const [isAsking, setAsking] = useState(false)
  // Gives the lookups below a string even if the property is null or undefined.
  const key = String(properties.templateFor ?? "")
  // The selector ignores the state it is given and asks defaultTemplateChoice instead. The
  // subscription is still needed, as it runs the selector again when the stored defaults change.
  const isDefault = useStateStore(defaultTemplates.store, () => defaultTemplateChoice(key) === id)
  const type = classLabelWithUnit(key)
  // Called directly for a template that isn't the default. For the default one it is called only
  // from the confirmation, which names what takes its place: the official template if there is
  // one, otherwise the blank one.
  const makeBlockTemplate = async () => {
    if (await setTemplateFor(id, "block")) showToast(translate("templateBanner.nowBlock"))
  }
  return (
    <div data-template-banner="page" className={noteBannerClass}>
      <TemplateBadge>{`${translate("templateKinds.page")} · ${type}`}</TemplateBadge>
      <span className="me-auto">
        {translate(isDefault ? "templateBanner.pageDefault" : "templateBanner.pageChoice", {
          type,
        })}
      </span>
      {!isDefault && (
        <Button size="sm" look="outline" onClick={() => void setDefaultTemplate(key, id)}>
          {translate("templateBanner.setDefault")}
        </Button>
      )}
      <Button
        size="sm"
        look="quiet"
        onClick={() => (isDefault ? setAsking(true) : void makeBlockTemplate())}
      >
        {translate("templateBanner.toBlock")}
      </Button>
      <AlertDialog
        open={isAsking}
        onOpenChange={setAsking}
        title={translate("templateBanner.toBlockTitle")}
        description={translate("templateBanner.toBlockBody", {
          type,
          fallback: officialTemplateFor(key)?.name ?? translate("templates.blank"),
        })}
      >
        <AlertDialogCancel>{translate("dataMenu.cancel")}</AlertDialogCancel>
        <AlertDialogAction onClick={() => void makeBlockTemplate()}>
          {translate("templateBanner.toBlock")}
        </AlertDialogAction>
      </AlertDialog>
    </div>
  )
}

export const TemplateBanner = ({ object }: { readonly object: ObjectRecord }) => {
  // Templates in the trash can't be used.
  if (!isLive(object)) return null
  // The two are separate components, so the state and the store subscription of the page banner
  // exist only for page templates. When a template changes its kind, React mounts the other banner
  // anew, and an open question doesn't carry over.
  const Banner = isBlockTemplate(object) ? BlockTemplateBanner : PageTemplateBanner
  // The record's fields are the props, so each banner takes just those that it needs.
  return <Banner {...object} />
}
