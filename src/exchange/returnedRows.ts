/**
 * What a device sends again to a server that was restored from a backup has a negative number: an even one
 * where people made the change.
 */

/** The rows as the device had received them. */
export const receivedTx = -1

/** The lines and notes that it had deleted. Lower than any other. */
export const deletionsTx = -(2 ** 40)

/** Ends the name of the device where it only tells what others had written. */
export const receivedMark = "-received"
