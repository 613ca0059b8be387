/** The nearest value within the bounds; where they cross, the lower one holds. */
export const clamp = (value: number, least: number, most: number): number =>
  Math.max(least, Math.min(value, most))

export const clamp01 = (share: number): number => clamp(share, 0, 1)
