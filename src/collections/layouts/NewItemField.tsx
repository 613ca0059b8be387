/** Makes an object in a group of a view. */
import { Plus } from "lucide-react"
import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import type { ViewGroup } from "../views/queryCollection.ts"

interface NewItemFieldProps {
  readonly group: ViewGroup
  /** Only one group of a view has its field open. */
  readonly active: boolean
  readonly onStart: () => void
  readonly onDone: () => void
  readonly onCreate: (group: ViewGroup, title: string) => void
  readonly wide?: boolean
}

export const NewItemField = ({
  group,
  active,
  onStart,
  onDone,
  onCreate,
  wide = false,
}: NewItemFieldProps) => {
  if (!active) {
    return (
      <Button
        look="quiet"
        size="sm"
        className="font-normal! text-muted-foreground"
        onClick={onStart}
      >
        <Plus aria-hidden className="size-3.5" />
        {translate("notesDb.newHere")}
      </Button>
    )
  }
  const placeholder =
    group.preset && group.label
      ? translate("notesDb.newIn", { value: group.label })
      : translate("notesDb.newTitle")
  return (
    <input
      // biome-ignore lint/a11y/noAutofocus: It appears because somebody wants to type a title.
      autoFocus
      type="text"
      aria-label={placeholder}
      placeholder={placeholder}
      onBlur={event => {
        if (!event.target.value.trim()) onDone()
      }}
      onKeyDown={event => {
        if (isComposingKey(event.nativeEvent)) return
        const title = event.currentTarget.value.trim()
        if (event.key === "Escape") {
          event.stopPropagation()
          onDone()
        }
        if (event.key !== "Enter" || !title) return
        onDone()
        onCreate(group, title)
      }}
      className={classNames("field h-7!", wide ? "w-full" : "w-80!")}
    />
  )
}
