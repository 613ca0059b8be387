import type { Block, BlockProps, TreeView } from "../blocks/block.ts"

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
