import { Command, useCommandState } from "cmdk"
import { Check, Search } from "lucide-react"
import {
  type ComponentProps,
  createContext,
  type ReactNode,
  type RefObject,
  use,
  useLayoutEffect,
  useRef,
} from "react"
import { classNames } from "#shared/lib/classNames.ts"
import { ensureId } from "./chosenRow.ts"

/** Names the rows for screen readers, in the language of the page. */
const ResultsLabel = createContext<string | undefined>(undefined)

/**
 * A field with a list of matching rows below it: arrows choose a row, Enter takes it. In a low popup the list
 * gets lower, or the popup around it would scroll as well.
 */
export const CommandList = ({
  className,
  ...props
}: ComponentProps<typeof Command> & { label: string }) => (
  <ResultsLabel value={props.label}>
    <Command
      data-slot="command"
      loop
      className={classNames("flex max-h-[inherit] min-h-0 flex-col outline-none", className)}
      {...props}
    />
  </ResultsLabel>
)

const fieldSizes = {
  md: "h-10 gap-2.5 px-3.5 touch:h-11",
  /** For the command palette. */
  lg: "h-14 gap-3 px-4.5 text-[1.0625rem] short:h-11",
} as const

interface CommandInputProps extends Omit<ComponentProps<typeof Command.Input>, "size"> {
  size?: keyof typeof fieldSizes
  /** Beside the text: a scope, a clear button. */
  children?: ReactNode
}

/**
 * Tells screen readers which row is chosen. The list by itself is one step late,
 * and names no row at first.
 */
const ToldChoice = ({ beside }: { readonly beside: RefObject<HTMLElement | null> }) => {
  useCommandState(({ value, selectedItemId, filtered }) =>
    [value, selectedItemId, filtered.count].join(" "),
  )
  useLayoutEffect(() => {
    const field = beside.current?.querySelector("input")
    const row = beside.current
      ?.closest('[data-slot="command"]')
      ?.querySelector('[role="option"][aria-selected="true"]')
    if (row) field?.setAttribute("aria-activedescendant", ensureId(row))
    else field?.removeAttribute("aria-activedescendant")
  })
  return null
}

export const CommandInput = ({ size = "md", className, children, ...props }: CommandInputProps) => {
  const box = useRef<HTMLDivElement>(null)
  return (
    <div
      ref={box}
      className={classNames("flex flex-none items-center border-b border-border", fieldSizes[size])}
    >
      <Search aria-hidden className="text-muted-foreground" />
      <Command.Input
        data-slot="command-input"
        className={classNames("h-full min-w-0 flex-1 bg-transparent outline-none", className)}
        {...props}
      />
      {children}
      <ToldChoice beside={box} />
    </div>
  )
}

export const CommandResults = ({ className, ...props }: ComponentProps<typeof Command.List>) => (
  <Command.List
    data-slot="command-list"
    label={use(ResultsLabel)}
    className={classNames(
      "max-h-[60vh] scroll-py-1.5 overflow-y-auto overscroll-contain p-1.5",
      className,
    )}
    {...props}
  />
)

export const CommandGroup = ({ className, ...props }: ComponentProps<typeof Command.Group>) => (
  <Command.Group
    className={classNames("**:[[cmdk-group-heading]]:menu-caption", className)}
    {...props}
  />
)

interface CommandItemProps extends ComponentProps<typeof Command.Item> {
  hint?: ReactNode
  /**
   * Whether the row is one of those in use, which get a tick. Screen readers hear of it by `aria-checked`,
   * as `aria-selected` is the row that the arrow keys have reached.
   */
  checked?: boolean
}

export const CommandItem = ({
  checked,
  hint = checked ? <Check aria-hidden /> : undefined,
  className,
  children,
  ...props
}: CommandItemProps) => (
  <Command.Item
    data-slot="command-item"
    aria-checked={checked}
    className={classNames("menu-row", className)}
    {...props}
  >
    {children}
    {hint != null && <span className="row-hint">{hint}</span>}
  </Command.Item>
)

export const CommandEmpty = ({
  className,
  children,
  ...props
}: ComponentProps<typeof Command.Empty>) => (
  <Command.Empty
    className={classNames("px-2.5 py-6 text-center text-muted-foreground", className)}
    {...props}
  >
    {/* A list must have an option. Screen readers read in it why there is nothing to choose. */}
    <div role="option" aria-disabled aria-selected={false} tabIndex={-1}>
      {children}
    </div>
  </Command.Empty>
)
