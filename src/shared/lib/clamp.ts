/** The nearest value between two bounds. If these are in the wrong order, the lower one counts. */
export const clamp = (value: number, least: number, most: number): number =>
  Math.max(least, Math.min(value, most))

export const clamp01 = (share: number): number => clamp(share, 0, 1)
