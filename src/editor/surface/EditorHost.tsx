import { memo, useLayoutEffect, useRef } from "react"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { keepEditorInPage, mountSharedEditor } from "./sharedEditor.ts"

interface EditorHostProps {
  readonly id: string
}

/**
 * The place into which the editor moves while the block is edited. Must only be drawn in the pane and cell
 * with the caret.
 */
export const EditorHost = memo(({ id }: EditorHostProps) => {
  const host = useRef<HTMLDivElement>(null)
  const editing = useOutlineStore(state => state.editing)
  // Every new value of `editing` asks for a new place of the caret, also in the same block.
  useLayoutEffect(() => {
    if (host.current && editing?.id === id) mountSharedEditor(host.current, id, editing.caret)
  }, [editing, id])
  useLayoutEffect(() => {
    const element = host.current!
    return () => keepEditorInPage(element)
  }, [])
  return <div ref={host} />
})
