/*
 * Shows a button that turns into a title field when pressed. Creating a tag ensures that it
 * exists, closes the field and opens the tag. If that fails, a toast tells why and the field
 * stays, so the title can be tried again.
 */
import { Plus } from "lucide-react"
import { useState } from "react"
import { openObjectFrom } from "#core/navigation/links/linkClicks.tsx"
import { ensureTag } from "#data/objects/tags.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import { NewTitleField } from "../controls/NewTitleField.tsx"

export const NewTagButton = () => {
  const [isNaming, setNaming] = useState(false)
  if (!isNaming) {
    return (
      <Button size="sm" data-new-tag="" onClick={() => setNaming(true)}>
        <Plus aria-hidden className="size-3.5" />
        {translate("tagWall.newTag")}
      </Button>
    )
  }
  const create = async (title: string, field: Element) => {
    // Taken before the wait, while the field is still in the page: `setNaming(false)` removes it
    // before `open` is called.
    const open = openObjectFrom(field)
    try {
      const { id } = await ensureTag(title)
      setNaming(false)
      open(id)
    } catch (error) {
      toastFailure(error)
    }
  }
  return (
    <NewTitleField
      label={translate("tagWall.newTag")}
      placeholder={translate("tagWall.newTagPlaceholder")}
      onCreate={(title, field) => void create(title, field)}
      onLeave={() => setNaming(false)}
    />
  )
}
