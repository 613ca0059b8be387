/*
 * Draws the account button of the sidebar and the menu it opens. The account record comes from a
 * store and may be null, so name and picture both have fallbacks. The menu's entries are in a
 * module loaded on demand, and one click handler around them closes the sidebar sheet.
 */
import type { MouseEvent } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { type AccountRecord, accountStore } from "#data/account/account.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { Menu, MenuContent, MenuLabel, MenuSeparator, MenuTrigger } from "#shared/controls/Menu.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { useIsPhoneWidth } from "#shared/lib/usePlatform.ts"
import { SidebarHint, sidebarRowClass } from "./SidebarSection.tsx"
import { closeSidebarSheet } from "./sidebarState.ts"

/**
 * A single-user setup has a fixed label. Otherwise the display name is trimmed, and `||` rather
 * than `??` makes a name of mere spaces fall back to the placeholder too.
 */
const accountName = (me: AccountRecord | null): string => {
  if (me?.singleUser) return translate("access.singleUser")
  return me?.user?.displayName?.trim() || translate("sidebarUser.noName")
}

/**
 * Without a picture, the first character of the name stands in. Spreading the string splits it by
 * code points, so an emoji made of two UTF-16 units isn't cut in half. CSS draws the letter from
 * the attribute, which keeps it out of the element's text.
 */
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

const UserMenuItems = lazyComponentKeepLoaded(
  async () => (await import("./UserMenuItems.tsx")).UserMenuItems,
)

export const SidebarUserMenu = ({ iconOnly }: { readonly iconOnly: boolean }) => {
  const me = useStateStore(accountStore, state => state.me)
  const isPhone = useIsPhoneWidth()
  const name = accountName(me)
  const choose = ({ target }: MouseEvent) => {
    // Clicks on the label or a separator reach this handler too and must leave the sheet open. The
    // prefix also matches roles such as `menuitemradio`, and `closest` finds the item when its
    // icon was hit.
    if (target instanceof Element && target.closest('[role^="menuitem"]')) closeSidebarSheet()
  }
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
      <SidebarHint label={iconOnly && name}>{trigger}</SidebarHint>
      <MenuContent
        side={isPhone ? "top" : "right"}
        align={isPhone ? "start" : "end"}
        className="w-64"
        onClick={choose}
      >
        <MenuLabel className="truncate">{name}</MenuLabel>
        <MenuSeparator />
        <UserMenuItems me={me} />
      </MenuContent>
    </Menu>
  )
}
