import type { Block, BlockProps, TreeView } from "../blocks/block.ts"
import type { TreeDraft } from "../blocks/treeDraft.ts"

export const blockOfKind = (tree: TreeView, id: string, kind: string): Block | null => {
  const block = tree.blocks.get(id)
  return block?.kind === kind ? block : null
}

/** Props with one member set, or without it when the value is undefined. */
export const propsWith = (
  props: BlockProps | undefined,
  name: string,
  value: unknown,
): BlockProps => {
  if (value !== undefined) return { ...props, [name]: value }
  const { [name]: _removed, ...others } = props ?? {}
  return others
}

/** Blocks whose last setting is gone keep no empty record. */
export const propsOrNone = (props: BlockProps): BlockProps | undefined =>
  Object.keys(props).length ? props : undefined

/** Sets one member of the props, or takes it away when the value is undefined. */
export const setProp = (
  tree: TreeDraft,
  { id, props }: Block,
  name: string,
  value: unknown,
  now: number,
): boolean => tree.edit(id, { props: propsOrNone(propsWith(props, name, value)) }, now)
