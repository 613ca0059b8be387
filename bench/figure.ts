/**
 * One measured figure. Times differ from machine to machine, so a limit should rather be a ratio to
 * something measured in the same run.
 */
export interface Figure {
  readonly name: string
  readonly value: number
  readonly unit: "ms" | "×" | "/s" | "MB"
  /** The highest value that is still good; for `/s` the lowest. */
  readonly limit?: number
}

export const isWithinLimit = ({ value, unit, limit }: Figure): boolean =>
  limit === undefined || (unit === "/s" ? value >= limit : value <= limit)

/** The value that such a share of all of them lies below. */
export const quantile = (values: readonly number[], share: number): number =>
  [...values].sort((a, b) => a - b)[Math.floor(values.length * share)] ?? Number.NaN

export const median = (values: readonly number[]): number => quantile(values, 0.5)

export const elapsed = async (work: () => unknown): Promise<number> => {
  const start = performance.now()
  await work()
  return performance.now() - start
}
