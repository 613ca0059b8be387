/**
 * With Ctrl, or with ⌘ on a Mac, it opens the search. It stands apart from the table of commands, which
 * would be too large for the script in the page itself.
 */
export const searchShortcut = "KeyK"
