/**
 * Menus, popovers and hints load once the first note is on the screen, but the buttons that they
 * belong to are there at once. Radix wants to draw those itself. It gets a stand-in, which lends the
 * real button whatever Radix meant for it.
 */
import { Slot } from "radix-ui"
import {
  type ComponentProps,
  createContext,
  type MouseEvent,
  type ReactNode,
  type Ref,
  type SyntheticEvent,
  use,
  useImperativeHandle,
  useLayoutEffect,
  useState,
} from "react"
import { outlineStore } from "#model/store/outlineStore.ts"

const handlerNames = [
  "onPointerEnter",
  "onPointerMove",
  "onPointerLeave",
  "onPointerDown",
  "onKeyDown",
  "onClick",
  "onFocus",
  "onBlur",
] as const

type Handler = (event: SyntheticEvent) => void
type Attributes = Readonly<Record<string, unknown>>

/** What Radix and the real button know of each other. */
export interface Loan {
  readonly key: number
  element: HTMLElement | null
  readonly holdElement: (element: HTMLElement | null) => void
  /** Null until there is a stand-in. */
  handlers: Readonly<Record<string, Handler>> | null
  readonly setAttributes: (attributes: Attributes) => void
}

let count = 0

const newLoan = (setAttributes: Loan["setAttributes"]): Loan => {
  const loan: Loan = {
    key: ++count,
    element: null,
    holdElement: element => {
      loan.element = element
    },
    handlers: null,
    setAttributes,
  }
  return loan
}

const noAttributes: Attributes = {}

export interface LentTrigger {
  readonly loan: Loan
  /** Somebody came near it, and will want what it opens. */
  readonly isWanted: boolean
  /** For the button. */
  readonly props: Attributes
}

/** `open` is for a press that came too early for Radix. */
export const useLentTrigger = (open?: () => void): LentTrigger => {
  const [attributes, setAttributes] = useState(noAttributes)
  const [isWanted, setWanted] = useState(false)
  const [loan] = useState(() => newLoan(setAttributes))
  const [press] = useState({ isEarly: false })
  const handle =
    (name: string): Handler =>
    event => {
      setWanted(true)
      if (name === "onPointerDown" || name === "onKeyDown") press.isEarly = !loan.handlers
      if (name === "onClick" && open && (press.isEarly || !loan.handlers)) {
        press.isEarly = false
        open()
      } else loan.handlers?.[name]?.(event)
    }
  return {
    loan,
    isWanted,
    props: {
      ...attributes,
      ...Object.fromEntries(handlerNames.map(name => [name, handle(name)])),
      ref: loan.holdElement,
    },
  }
}

interface TriggerSlotProps {
  readonly trigger: LentTrigger
  /** The button. */
  readonly children: ReactNode
}

export const TriggerSlot = ({ trigger, children }: TriggerSlotProps) => (
  <Slot.Root {...trigger.props}>{children}</Slot.Root>
)

interface StandInProps {
  readonly loan: Loan
  readonly ref?: Ref<HTMLElement>
}

/** The child of Radix's trigger, which hands it the rest of its props. */
export const TriggerStandIn = ({ loan, ref, ...lent }: StandInProps) => {
  // The button may appear in the very same moment.
  useImperativeHandle(ref, () => loan.element!, [loan, loan.element])
  const isHandler = ([, value]: [string, unknown]) => typeof value === "function"
  const entries = Object.entries(lent)
  const attributes = Object.fromEntries(entries.filter(entry => !isHandler(entry)))
  useLayoutEffect(() => {
    loan.handlers = Object.fromEntries(entries.filter(isHandler)) as Record<string, Handler>
  })
  const text = JSON.stringify(attributes)
  useLayoutEffect(() => loan.setAttributes(JSON.parse(text)), [loan, text])
  useLayoutEffect(
    () => () => {
      loan.handlers = null
      loan.setAttributes(noAttributes)
    },
    [loan],
  )
  return null
}

// Popups

export interface PopupProps {
  readonly open?: boolean
  readonly onOpenChange?: (open: boolean) => void
  readonly children: ReactNode
}

export interface PopupState {
  readonly isOpen: boolean
  readonly setOpen: (open: boolean) => void
  readonly trigger: LentTrigger
}

const Popup = createContext<PopupState | null>(null)

/** Holds together a popup and its trigger, and knows whether it is open unless told. */
export const PopupRoot = ({ open, onOpenChange, children }: PopupProps) => {
  const [isOwnOpen, setOwnOpen] = useState(false)
  const setOpen = (next: boolean) => {
    setOwnOpen(next)
    onOpenChange?.(next)
  }
  const trigger = useLentTrigger(() => setOpen(true))
  return <Popup value={{ isOpen: open ?? isOwnOpen, setOpen, trigger }}>{children}</Popup>
}

export const usePopup = (): PopupState => {
  const popup = use(Popup)
  if (!popup) throw new Error("a part of a popup stands outside of it")
  return popup
}

/** From the moment that somebody may open it. */
export const usePopupWanted = ({ isOpen, trigger }: PopupState): boolean => {
  const [wasWanted, setWasWanted] = useState(false)
  const isWanted = isOpen || trigger.isWanted
  if (isWanted && !wasWanted) setWasWanted(true)
  return isWanted || wasWanted
}

export interface PopupTriggerProps extends ComponentProps<"button"> {
  /** The child is the button. */
  readonly asChild?: boolean
}

export const PopupTrigger = ({
  asChild,
  kind,
  ...props
}: PopupTriggerProps & { readonly kind: "menu" | "dialog" }) => {
  const { isOpen, trigger } = usePopup()
  const Button = asChild ? Slot.Root : "button"
  /** Whoever writes gets the caret back when the popup closes, also by a second press of the button. */
  const keepCaret = (event: MouseEvent) => {
    if (isOpen || outlineStore.getState().editing) event.preventDefault()
  }
  return (
    <TriggerSlot trigger={trigger}>
      <Button
        type="button"
        aria-haspopup={kind}
        aria-expanded={isOpen}
        onMouseDown={keepCaret}
        {...props}
      />
    </TriggerSlot>
  )
}
