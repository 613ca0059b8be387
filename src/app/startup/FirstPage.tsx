/** Stands in for the journal until its screen is there: the newest notes, and a way to add one. */
import { useState } from "react"
import { ObjectLink } from "#core/navigation/linkClicks.tsx"
import { navigateToObject } from "#core/navigation/router.ts"
import { findOrCreateTitled } from "#data/objects/byTitle.ts"
import { ensureTodayOnceCaughtUp } from "#data/objects/datedNotes.ts"
import { translate } from "#model/i18n/translate.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { Button } from "#shared/controls/Button.tsx"
import { TextField } from "#shared/controls/Field.tsx"

export const FirstPage = () => {
  const [title, setTitle] = useState("")
  const objects = useOutlineStore(state => state.objects)
  const isLoading = useOutlineStore(({ saveState }) => saveState === "loading")
  // Has to stay below the hooks, since React needs the same hooks in every render.
  if (isLoading) return null
  // Takes live objects of every class, not just those with notes. The copy into an array keeps the
  // sort away from the map of the store, and deleted objects are gone before the cut to 100.
  const notes = [...objects.values()]
    .filter(isLive)
    .sort((a, b) => b.lastUpdated - a.lastUpdated)
    .slice(0, 100)
  const add = async () => {
    // A blank title creates nothing, but the field is emptied all the same. If the creation fails,
    // the next line isn't reached and the title stays in the field.
    if (title.trim()) await findOrCreateTitled(title.trim())
    setTitle("")
  }
  const openToday = async () => {
    const id = await ensureTodayOnceCaughtUp()
    // Without an id the user simply stays on this page.
    if (id) navigateToObject(id)
  }
  return (
    <div data-first-page="">
      <form
        className="mb-6.5 flex gap-2"
        onSubmit={event => {
          // Otherwise the browser would submit the form itself and load the page anew.
          event.preventDefault()
          void add()
        }}
      >
        <TextField
          value={title}
          label={translate("appSidebar.newNote")}
          onChange={event => setTitle(event.target.value)}
        />
        <Button type="submit">{translate("appSidebar.newNote")}</Button>
        <Button onClick={() => void openToday()}>{translate("appSidebar.journal")}</Button>
      </form>
      <ul className="space-y-1">
        {notes.map(({ id, title: name }) => (
          <li key={id}>
            <ObjectLink objectId={id}>{name}</ObjectLink>
          </li>
        ))}
      </ul>
    </div>
  )
}
