/** The id of a note or a line, as a part of regular expressions. */
export const uuidPattern = "[\\da-fA-F]{8}(?:-[\\da-fA-F]{4}){3}-[\\da-fA-F]{12}"
