import { type ComponentType, useLayoutEffect, useRef } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { expectCaret, writeTypedText } from "#editor/surface/typeAhead.ts"
import { parseTreeKey } from "#model/blocks/block.ts"
import { isInScope } from "#model/blocks/treeReading.ts"
import { translate } from "#model/i18n/translate.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineContext } from "../state/outlineContext.ts"
import type { DrawPart, RowContext } from "./rowKind.ts"

/** Whoever has just made tabs or a table writes in it already: the keys wait for its text. */
const LoadingPart = ({ id, height }: RowContext) => {
  const place = useRef<HTMLDivElement>(null)
  const { objectId, tree: key } = useOutlineContext()
  useLayoutEffect(() => {
    const { editing, trees } = outlineStore.getState()
    const tree = trees.get(key)
    if (!editing || !tree || !isInScope(tree, id, editing.id)) return
    if (!place.current || document.activeElement !== document.body) return
    const { part } = parseTreeKey(key)
    const keepText = (text: string) => writeTypedText(objectId, text, part)
    expectCaret(place.current, keepText, translate("blockMenu.text"))
  }, [id, key, objectId])
  return <div ref={place} style={{ height }} />
}

/** Loads when a note first shows it; until then the row is about as high as it will be. */
export const lazyPart = (load: () => Promise<ComponentType<RowContext>>): DrawPart => {
  const Part = lazyComponentKeepLoaded(load, row => <LoadingPart {...row} />)
  return row => <Part {...row} />
}
