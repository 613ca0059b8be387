import { memo, useLayoutEffect, useRef } from "react"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { leaveHost, mountSharedEditor } from "./sharedEditor.ts"

interface EditorHostProps {
  readonly id: string
}

/** Where the editor goes while the block is edited. Draw it only in the pane and cell of the caret. */
export const EditorHost = memo(({ id }: EditorHostProps) => {
  const host = useRef<HTMLDivElement>(null)
  const editing = useOutlineStore(state => state.editing)
  // Every new value of `editing` is a request to place the caret, also in the same block.
  useLayoutEffect(() => {
    if (host.current && editing?.id === id) mountSharedEditor(host.current, id, editing.caret)
  }, [editing, id])
  useLayoutEffect(() => {
    const element = host.current!
    return () => leaveHost(element)
  }, [])
  return <div ref={host} />
})
