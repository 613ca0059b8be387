/**
 * Of two states of a row the one with the higher version builds on the other. A loss ends that: the server
 * goes on from an older copy, and what is written then knows nothing of what was lost. So it begins a new
 * era, whose versions are higher by at least this much. What is left of a version is less: it began as a
 * time in milliseconds.
 */
export const eraLength = 10 ** 13

/** Beyond it numbers are no longer exact, and a device may send any. */
const lastEra = 899

const eraOf = (version: number): number => Math.floor(version / eraLength)

export const isSameEra = (a: number, b: number): boolean => eraOf(a) === eraOf(b)

/** Whether there was one loss between the two, and no more. */
export const isNextEra = (version: number, earlier: number): boolean =>
  eraOf(version) === eraOf(earlier) + 1

/** Where the era after this version begins. */
export const nextEra = (version: number): number =>
  Math.min(eraOf(version) + 1, lastEra) * eraLength
