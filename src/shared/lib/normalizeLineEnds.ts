/** With the line ends of every system and of web pages as line feeds. */
export const normalizeLineEnds = (text: string): string =>
  text.replace(/\r\n?|\u2028|\u2029/g, "\n")
