/** New objects that the user asks for, each as a step of undo. */
import type { Block, BlockSpec, BlockTree } from "#model/blocks/block.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { addDataStep } from "#model/store/undo.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { loadBody } from "../bodies/bodyLoading.ts"
import { persistNewObject } from "../objects/createObject.ts"
import { sameFields } from "./recordSteps.ts"
import { restoring } from "./trash.ts"

const wordsOf = ({ kind, content, props }: Block) => ({ kind, content, props })

/**
 * Whether the object holds no more than it was made with. All that the user has changed since is undone
 * before, so anything else comes from another device.
 */
const isAsMade = async (made: ObjectRecord, first: BlockTree): Promise<boolean> => {
  await loadBody(made.id, "line")
  const { objects, trees } = outlineStore.getState()
  const blocks = [...(trees.get(made.id)?.blocks.values() ?? [])]
  return (
    sameFields(made, objects.get(made.id) ?? made) &&
    blocks.every(block => {
      const known = first.blocks.get(block.id)
      const isEmpty = !block.kind && !block.content.length
      return isEmpty || (known && sameValue(wordsOf(known), wordsOf(block)))
    })
  )
}

/** Undoing the creation puts the object into the trash. Resolves with the object's body. */
export const createByHand = (
  made: ObjectRecord,
  specs?: readonly BlockSpec[],
): Promise<BlockTree> => {
  const body = persistNewObject(made, specs)
  const mayGo = async () => isAsMade(made, await body)
  addDataStep(made.id, restoring({ ids: [made.id], favorites: [], mayGo }))
  return body
}
