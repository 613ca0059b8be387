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
  /** The title is trimmed and not empty. The field is emptied once something is made of it. */
  readonly onCreate: (title: string, field: HTMLInputElement) => void
  /** By Escape, or by leaving it empty. */
  readonly onLeave: () => void
  readonly className?: string
}

/**
 * For a field that stays open: it is empty at once, so that whoever types on loses no letter. A title that
 * nothing could be made of comes back, or stands in the notice when the next one is being typed. What is
 * typed next takes its place.
 */
export const inSeries =
  (create: (title: string) => Promise<TitleAnswer>) =>
  async (title: string, field: HTMLInputElement): Promise<void> => {
    const open = openObjectFrom(field)
    if (refuseTaken(field, open)) return
    field.value = ""
    try {
      const { conflict } = await create(title)
      if (conflict !== undefined) tellConflict(conflict, open)
    } catch (error) {
      showErrorToast(issueText(toIssue(error)), { description: title })
      if (field.value) return
      field.value = title
      field.select()
    }
  }

/** Takes the place of a button that makes something new. */
export const NewTitleField = ({
  label,
  placeholder,
  onCreate,
  onLeave,
  className = "w-60!",
}: NewTitleFieldProps) => {
  const field = useRef<HTMLInputElement>(null)
  // The placeholder names the type, the tag or the group.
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
      onBlur={event => {
        if (!event.target.value.trim()) onLeave()
      }}
      onKeyDown={event => {
        if (isComposingKey(event.nativeEvent)) return
        const title = event.currentTarget.value.trim()
        if (event.key === "Enter" && title) {
          // The note that opens takes the focus, and would have a new line of it.
          event.preventDefault()
          onCreate(title, event.currentTarget)
        }
        if (event.key === "Escape") {
          event.stopPropagation()
          onLeave()
        }
      }}
      className={classNames("field", className)}
    />
  )
}

interface ClassMenuItemsProps extends Omit<ComponentProps<typeof MenuItem>, "onSelect"> {
  readonly classIds: readonly string[]
  readonly onChoose: (classId: string) => void
}

/** The types that something new may have. */
export const ClassMenuItems = ({ classIds, onChoose, ...item }: ClassMenuItemsProps) =>
  classIds.map(id => (
    // A field for the title opens once the menu has given the focus back.
    <MenuItem key={id} onSelect={() => setTimeout(() => onChoose(id))} {...item}>
      <ClassIcon classId={id} className={classIconColor(id)} />
      {classLabel(id)}
    </MenuItem>
  ))
