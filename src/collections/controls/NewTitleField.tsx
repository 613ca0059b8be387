import { type ComponentProps, useRef, useState } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { openObjectFrom } from "#core/navigation/links/linkClicks.tsx"
import type { TitleAnswer } from "#data/objects/byTitle.ts"
import { toIssue } from "#model/errors/appError.ts"
import { issueText } from "#model/errors/issueText.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { refuseTaken, tellConflict } from "#objects/fields/takenTitle.ts"
import { useKeptText } from "#shared/controls/keptFields.ts"
import { MenuItem } from "#shared/controls/Menu.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"

interface NewTitleFieldProps {
  readonly label: string
  readonly placeholder: string
  /** Gets a trimmed title that isn't empty, and clears the field once something was made of the title. */
  readonly onCreate: (title: string, field: HTMLInputElement) => void
  /** Called after Escape, or when the empty field loses the focus. */
  readonly onLeave: () => void
  readonly className?: string
}

/**
 * Makes one thing after another from a field that stays open. The field is cleared at once, so
 * that typing can go on. If nothing could be made, the title comes back, or is shown in the notice
 * when the field has new text.
 */
export const createInSeries =
  (create: (title: string) => Promise<TitleAnswer>) =>
  async (title: string, field: HTMLInputElement): Promise<void> => {
    const open = openObjectFrom(field)
    if (refuseTaken(field, open)) return
    field.value = ""
    try {
      const { conflict } = await create(title)
      if (conflict !== undefined) tellConflict(conflict, open)
      // What was made stands above the field, and has pushed it down.
      requestAnimationFrame(() => field.scrollIntoView({ block: "nearest" }))
    } catch (error) {
      showErrorToast(issueText(toIssue(error)), { description: title })
      if (field.value) return
      field.value = title
      field.select()
    }
  }

/** A field for the title of something new. It replaces the button that was pressed. */
export const NewTitleField = ({
  label,
  placeholder,
  onCreate,
  onLeave,
  className = "w-60!",
}: NewTitleFieldProps) => {
  const field = useRef<HTMLInputElement>(null)
  // The placeholder tells fields apart, since it names the type, the tag or the group.
  const [name] = useState(() => `${location.hash.split("?")[0]} ${placeholder}`)
  useKeptText(field, name)
  return (
    <input
      ref={field}
      // biome-ignore lint/a11y/noAutofocus: It appears because somebody wants to type a title.
      autoFocus
      type="text"
      aria-label={label}
      placeholder={placeholder}
      data-keeps-focus=""
      data-new-row=""
      onBlur={event => {
        if (!event.target.value.trim()) onLeave()
      }}
      onKeyDown={event => {
        if (isComposingKey(event.nativeEvent)) return
        const title = event.currentTarget.value.trim()
        if (event.key === "Enter" && title) {
          // The new note takes the focus at once, and the same key would add a line to it.
          event.preventDefault()
          onCreate(title, event.currentTarget)
        }
        if (event.key === "Escape") {
          event.stopPropagation()
          onLeave()
        }
      }}
      className={classNames("field scroll-mb-24", className)}
    />
  )
}

interface ClassMenuItemsProps extends Omit<ComponentProps<typeof MenuItem>, "onSelect"> {
  readonly classIds: readonly string[]
  readonly onChoose: (classId: string) => void
}

/** Menu items for the types that a new note can have. */
export const ClassMenuItems = ({ classIds, onChoose, ...item }: ClassMenuItemsProps) =>
  classIds.map(id => (
    // Opens the field for the title after the menu has given the focus back.
    <MenuItem key={id} onSelect={() => setTimeout(() => onChoose(id))} {...item}>
      <ClassIcon classId={id} className={classIconColor(id)} />
      {classLabel(id)}
    </MenuItem>
  ))
