import { type SyntheticEvent, useEffect, useRef } from "react"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { type DiagramTarget, diagramEditorTarget } from "../../state/diagramTarget.ts"
import { DiagramEditor } from "./DiagramEditor.tsx"

/** Covers the page while a drawing is open. */
export const DiagramEditorOverlay = () => {
  const target = useStateStore(diagramEditorTarget, state => state.target)
  return target && <Overlay key={Object.values(target).join(" ")} target={target} />
}

/** The keys of the page are not for a drawing. */
const keepToSelf = (event: SyntheticEvent) => event.stopPropagation()

/** Not the usual dialog: that would let nobody press what the canvas opens beside it. */
const Overlay = ({ target }: { readonly target: DiagramTarget }) => {
  const frame = useRef<HTMLDivElement>(null)
  useEffect(() => frame.current?.focus(), [])
  return (
    <div
      ref={frame}
      role="dialog"
      aria-modal
      aria-label={translate("diagram.name")}
      data-diagram-editor=""
      tabIndex={-1}
      className="safe-area safe-foot fixed inset-0 z-60 flex flex-col bg-background outline-none"
      onKeyDown={keepToSelf}
    >
      <DiagramEditor target={target} />
    </div>
  )
}
