/*
 * Draws the entries of the account menu: account page, settings, guide, changelog, downloads,
 * trash, pending changes and sign-out. Several depend on the account, the platform or the
 * deployment and are left out where they don't apply. Rejected changes and the guide come from
 * subscribed stores and update while the menu is open, whereas the trash is counted on each
 * render. The entries contain no code for closing the menu or the sidebar sheet.
 */
import {
  CloudUpload,
  Compass,
  Download,
  History,
  LogOut,
  MonitorDown,
  Settings,
  Trash2,
  UserRound,
} from "lucide-react"
import { openSettingsDialog } from "#core/navigation/dialogs/dialogStores.ts"
import { navigateToHref } from "#core/navigation/routes/router.ts"
import type { AccountRecord } from "#data/account/account.ts"
import { syncStatusStore } from "#data/sync/syncStatusStore.ts"
import { startDocGuide } from "#guides/docGuide.ts"
import { guidesStore, hasOnboardingNote, onboardingId } from "#guides/guidesStore.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { MenuItem, MenuSeparator } from "#shared/controls/Menu.tsx"
import { deployment } from "#shared/lib/buildInfo.ts"
import { isMacBrowser, isMobileDevice, openInBrowser } from "#shared/lib/platform.ts"
import { showInstallPrompt, useInstallKind } from "../../installPrompt.ts"
import { signOutAndReload } from "../../session/signOut.ts"

/**
 * Counted when the menu opens, so that the sidebar needn't be drawn again when something is
 * deleted.
 */
const trashedCount = (): number => {
  // Walks through all objects, so the cost grows with their number. That is acceptable for a menu,
  // but not for something drawn on every change.
  let count = 0
  for (const object of outlineStore.getState().objects.values()) if (!isLive(object)) count++
  return count
}

/**
 * `void` drops the result, so the menu item's handler returns nothing.
 */
const openGuide = () => void startDocGuide(onboardingId)

export const UserMenuItems = ({ me }: { readonly me: AccountRecord | null }) => {
  // Shown in the danger colour beside the pending entry, and only above 0, so normally that entry
  // has no number.
  const rejected = useStateStore(syncStatusStore, state => state.rejected)
  const hasGuide = useStateStore(guidesStore, hasOnboardingNote)
  const installKind = useInstallKind()
  // Returns a handler instead of navigating, so `go("/trash")` can be called while rendering and
  // the navigation happens on selection.
  const go = (path: string) => () => navigateToHref(path)
  // A plain read without a subscription: if a note is deleted while the menu is open, the number
  // changes only when something else causes a render. At 0 the hint is left out.
  const trashed = trashedCount()
  // Empty in a single-user setup, while there is no account record, or if the record has no such
  // address. The entry and its separator then disappear together. Sign-out is tested separately
  // and is hidden only for a single user.
  const accountUrl = me?.singleUser ? null : me?.casdoorAccountUrl
  return (
    <>
      {accountUrl && (
        <>
          <MenuItem onSelect={() => openInBrowser(accountUrl)}>
            <UserRound aria-hidden />
            {translate("subscription.accountSettings")}
          </MenuItem>
          <MenuSeparator />
        </>
      )}
      <MenuItem aria-haspopup="dialog" onSelect={() => openSettingsDialog()}>
        <Settings aria-hidden />
        {translate("settings.title")}
      </MenuItem>
      {hasGuide && (
        <MenuItem data-menu-guide="" onSelect={openGuide}>
          <Compass aria-hidden />
          {translate("sidebarUser.guide")}
        </MenuItem>
      )}
      <MenuItem onSelect={go("/changelog")}>
        <History aria-hidden />
        {translate("changelog.title")}
      </MenuItem>
      {deployment.desktopDownload && isMacBrowser() && (
        <MenuItem onSelect={() => openInBrowser(deployment.desktopDownload)}>
          <Download aria-hidden />
          {translate("sidebarUser.downloadMac")}
        </MenuItem>
      )}
      {installKind && (
        <MenuItem onSelect={() => void showInstallPrompt()}>
          <MonitorDown aria-hidden />
          {translate(isMobileDevice() ? "sidebarUser.installMobile" : "sidebarUser.installDesktop")}
        </MenuItem>
      )}
      <MenuSeparator />
      <MenuItem onSelect={go("/trash")} hint={trashed > 0 ? formatNumber(trashed) : undefined}>
        <Trash2 aria-hidden />
        {translate("appSidebar.trash")}
      </MenuItem>
      <MenuItem
        onSelect={go("/pending")}
        hint={
          rejected > 0 ? (
            <span className="font-medium text-danger">{formatNumber(rejected)}</span>
          ) : undefined
        }
      >
        <CloudUpload aria-hidden />
        {translate("pending.title")}
      </MenuItem>
      {!me?.singleUser && (
        <>
          <MenuSeparator />
          {/* Shows its failures itself. */}
          <MenuItem onSelect={() => void signOutAndReload().catch(() => {})}>
            <LogOut aria-hidden />
            {translate("access.logout")}
          </MenuItem>
        </>
      )}
    </>
  )
}
