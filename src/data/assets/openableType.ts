/** Types that a browser shows without running anything in them; XML may hold scripts, so no "+xml". */
const harmless = /^(?:application\/pdf|text\/plain|(?:image|audio|video)\/[a-z\d.-]+)$/

/**
 * The type under which a file may open in this origin. A row can claim any type, and a page would
 * run with all rights of the user.
 */
export const openableType = (mime: string): string => {
  const type = mime.split(";", 1)[0]!.trim().toLowerCase()
  return harmless.test(type) ? type : "application/octet-stream"
}
