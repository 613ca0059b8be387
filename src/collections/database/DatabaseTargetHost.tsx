/*
 * Renders the database chooser while the shared media insert store holds a target, and nothing
 * otherwise. A chosen id becomes an embed block with one wiki link, inserted at that target.
 * Closing sets the target to null, which unmounts the dialog.
 */
import { insertMediaBlocks, mediaInsertStore } from "#data/assets/importFiles.ts"
import { toIssue } from "#model/errors/appError.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { CreateDatabaseDialog } from "./CreateDatabaseDialog.tsx"

/** Asks which database to put into a note, after the slash command. */
export const DatabaseTargetHost = () => {
  const target = useStateStore(mediaInsertStore, state => state.databaseTarget)
  if (!target) return null
  const insert = (id: string) => {
    try {
      insertMediaBlocks(target, [{ kind: "embed", content: [{ type: "wikiLink", attrs: { id } }] }])
    } catch (error) {
      mediaInsertStore.setState({ error: toIssue(error) })
    }
  }
  return (
    <CreateDatabaseDialog
      onChoose={insert}
      onClose={() => mediaInsertStore.setState({ databaseTarget: null })}
    />
  )
}
