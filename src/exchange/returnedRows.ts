/**
 * After a server was restored from a backup, devices send it their rows and changes again. Their
 * transactions have negative numbers: even ones for changes that people made on the device.
 */

/** The transaction with the rows that the device had received from the server. */
export const receivedTx = -1

/**
 * The transaction with the deletions that the device knows of. No other transaction has a lower
 * number.
 */
export const deletionsTx = -(2 ** 40)

/** Stands behind the device's name when it sends what it had received, and not written itself. */
export const receivedMark = "-received"

/**
 * The type of the rows that name the lines which a note has lost to another one, with their version there.
 * Other lines that vanish from a note were deleted.
 */
export const movedLines = "moved_lines"
