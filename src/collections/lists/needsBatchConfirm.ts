interface BatchSize {
  readonly count: number
  /** Chosen by a box that stands for many rows. */
  readonly bySelectAll: boolean
  readonly hasDatabase?: boolean
}

const unaskedCount = 20

/** Whether a change of many objects at once asks first. */
export const needsBatchConfirm = ({ count, bySelectAll, hasDatabase }: BatchSize): boolean =>
  bySelectAll || hasDatabase === true || count > unaskedCount
