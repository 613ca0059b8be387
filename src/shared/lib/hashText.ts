export const hashStart = 0x811c9dc5

/**
 * FNV-1a over the UTF-16 code units. Two texts rarely have the same hash, so use it
 * only where that does no harm.
 */
export const hashText = (text: string, start = hashStart): number => {
  let hash = start
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 0x01000193)
  return hash >>> 0
}
