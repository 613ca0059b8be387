/** Between two exports of a whole library, which take the server some minutes and much disk. */
export const exportPauseMs = 7 * 86_400_000
