import {
  Download,
  History,
  Inbox,
  LogOut,
  MonitorDown,
  Settings,
  Trash2,
  UserRound,
} from "lucide-react"
import { openSettingsDialog } from "#core/navigation/dialogStores.ts"
import { navigateToHref } from "#core/navigation/router.ts"
import { type AccountRecord, accountStore } from "#data/account/account.ts"
import { syncStatusStore } from "#data/sync/syncStatusStore.ts"
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { HintTooltip } from "#shared/controls/HintTooltip.tsx"
import {
  Menu,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"
import { deployment } from "#shared/lib/buildInfo.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { isMacBrowser, isMobileDevice } from "#shared/lib/platform.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { showInstallPrompt, useInstallKind } from "../../installPrompt.ts"
import { signOutAndReload } from "../../session/signOut.ts"
import { frameParts } from "../frameParts.tsx"
import { hasScreen } from "../hasScreen.ts"
import { sidebarRowClass } from "./SidebarRow.tsx"
import { closeSidebarSheet } from "./sidebarState.ts"

const accountName = (me: AccountRecord | null): string => {
  if (me?.singleUser) return translate("access.singleUser")
  return me?.user?.displayName?.trim() || translate("sidebarUser.noName")
}

const Avatar = ({ me, name }: { readonly me: AccountRecord | null; readonly name: string }) =>
  me?.avatarUrl && !me.singleUser ? (
    <img
      src={me.avatarUrl}
      alt=""
      referrerPolicy="no-referrer"
      className="size-5.5 flex-none rounded-full object-cover"
    />
  ) : (
    <span
      data-initial={[...name][0]?.toLocaleUpperCase()}
      className="grid size-5.5 flex-none place-items-center rounded-full bg-sidebar-primary text-[11px] font-semibold text-sidebar-primary-foreground before:content-[attr(data-initial)]"
    />
  )

/** Counted when the menu opens; the sidebar need not follow the trash. */
const trashedCount = (): number => {
  let count = 0
  for (const object of outlineStore.getState().objects.values()) if (!isLive(object)) count++
  return count
}

const Items = ({ me }: { readonly me: AccountRecord | null }) => {
  const rejected = useStateStore(syncStatusStore, state => state.rejected)
  const installKind = useInstallKind()
  const go = (path: string) => () => navigateToHref(path)
  const openOutside = (address: string) => () => window.open(address, "_blank", "noopener")
  const trashed = trashedCount()
  const accountUrl = me?.singleUser ? null : me?.casdoorAccountUrl
  return (
    <>
      {accountUrl && (
        <>
          <MenuItem onSelect={openOutside(accountUrl)}>
            <UserRound aria-hidden />
            {translate("subscription.accountSettings")}
          </MenuItem>
          <MenuSeparator />
        </>
      )}
      {frameParts.SettingsDialog && (
        <MenuItem onSelect={() => openSettingsDialog()}>
          <Settings aria-hidden />
          {translate("settings.title")}
        </MenuItem>
      )}
      {hasScreen("/changelog") && (
        <MenuItem onSelect={go("/changelog")}>
          <History aria-hidden />
          {translate("changelog.title")}
        </MenuItem>
      )}
      {deployment.desktopDownload && isMacBrowser() && (
        <MenuItem onSelect={openOutside(deployment.desktopDownload)}>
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
      {(hasScreen("/trash") || hasScreen("/pending")) && <MenuSeparator />}
      {hasScreen("/trash") && (
        <MenuItem onSelect={go("/trash")} note={trashed > 0 ? formatNumber(trashed) : undefined}>
          <Trash2 aria-hidden />
          {translate("appSidebar.trash")}
        </MenuItem>
      )}
      {hasScreen("/pending") && (
        <MenuItem
          onSelect={go("/pending")}
          note={
            rejected > 0 ? (
              <span className="font-medium text-danger">{formatNumber(rejected)}</span>
            ) : undefined
          }
        >
          <Inbox aria-hidden />
          {translate("pending.title")}
        </MenuItem>
      )}
      {!me?.singleUser && (
        <>
          <MenuSeparator />
          {/* It shows its own failures. */}
          <MenuItem onSelect={() => void signOutAndReload().catch(() => {})}>
            <LogOut aria-hidden />
            {translate("access.logout")}
          </MenuItem>
        </>
      )}
    </>
  )
}

export const SidebarUserMenu = ({ iconOnly }: { readonly iconOnly: boolean }) => {
  const me = useStateStore(accountStore, state => state.me)
  const isPhone = useIsPhoneWidth()
  const name = accountName(me)
  const trigger = (
    <MenuTrigger
      aria-label={translate("sidebarUser.menuFor", { name })}
      className={classNames(sidebarRowClass, "h-9", iconOnly && "justify-center px-0")}
    >
      <Avatar me={me} name={name} />
      {!iconOnly && <span className="truncate">{name}</span>}
    </MenuTrigger>
  )
  return (
    <Menu>
      {iconOnly ? (
        <HintTooltip label={name} side="right">
          {trigger}
        </HintTooltip>
      ) : (
        trigger
      )}
      <MenuContent
        side={isPhone ? "top" : "right"}
        align={isPhone ? "start" : "end"}
        className="w-64"
        onClick={closeSidebarSheet}
        onCloseAutoFocus={event => event.preventDefault()}
      >
        <MenuLabel className="truncate">{name}</MenuLabel>
        <MenuSeparator />
        <Items me={me} />
      </MenuContent>
    </Menu>
  )
}
