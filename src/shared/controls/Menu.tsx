import { type ComponentProps, createContext, use } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import {
  PopupRoot,
  PopupTrigger,
  type PopupTriggerProps,
  usePopup,
  usePopupWanted,
} from "./lentTrigger.tsx"

export const Menu = PopupRoot

export const MenuTrigger = (props: PopupTriggerProps) => <PopupTrigger kind="menu" {...props} />

// What stands in the menu

type Parts = typeof import("./menuParts.tsx")

const LoadedParts = createContext<Parts | null>(null)

const MenuLayer = lazyComponentKeepLoaded(async () => {
  const parts = await import("./menuParts.tsx")
  return (props: ComponentProps<Parts["MenuLayer"]>) => (
    <LoadedParts value={parts}>
      <parts.MenuLayer {...props} />
    </LoadedParts>
  )
})

export const MenuContent = (props: Omit<ComponentProps<Parts["MenuLayer"]>, "popup">) => {
  const popup = usePopup()
  return usePopupWanted(popup) && <MenuLayer popup={popup} {...props} />
}

/** Drawn only inside a menu, which has loaded by then. */
const useParts = (): Parts => {
  const parts = use(LoadedParts)
  if (!parts) throw new Error("a part of a menu stands outside of it")
  return parts
}

export const MenuItem = (props: ComponentProps<Parts["MenuItem"]>) => {
  const { MenuItem: Item } = useParts()
  return <Item {...props} />
}

export const MenuCheckboxItem = (props: ComponentProps<Parts["MenuCheckboxItem"]>) => {
  const { MenuCheckboxItem: Item } = useParts()
  return <Item {...props} />
}

export const MenuRadioGroup = (props: ComponentProps<Parts["MenuRadioGroup"]>) => {
  const { MenuRadioGroup: Group } = useParts()
  return <Group {...props} />
}

export const MenuRadioItem = (props: ComponentProps<Parts["MenuRadioItem"]>) => {
  const { MenuRadioItem: Item } = useParts()
  return <Item {...props} />
}

export const MenuLabel = (props: ComponentProps<Parts["MenuLabel"]>) => {
  const { MenuLabel: Label } = useParts()
  return <Label {...props} />
}

export const MenuSeparator = () => {
  const { MenuSeparator: Separator } = useParts()
  return <Separator />
}
