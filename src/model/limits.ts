/** The most of each thing that the server takes. Each is more than anybody writes, so only programs meet them. */
export const limits = {
  /**
   * The JSON of a line's content or props, in bytes. A whole book has about a million characters; the server writes
   * a row in one go, and can't take in rows of any size.
   */
  value: 4_000_000,
  /** All values of a row, in bytes: the longest one, and some more. All others wait while a row is written. */
  row: 5_000_000,
  /**
   * The name of a file, tag, type, property or option, in characters. Files are called by 255 at most, and imports
   * make tags of whole paths, which have 4096. Lists keep and compare all names at once.
   */
  name: 5000,
  /** The JSON values in a line. Large tables and long texts with many colours have some thousand. */
  valuesInLine: 500_000,
  /**
   * The JSON values in a type. An option has four, and somebody who adds one each day has 15,000 after ten years.
   * They are compared one by one while others wait.
   */
  valuesInType: 30_000,
  /** The JSON values in the properties of a note or in a setting. The largest setting has six thousand. */
  valuesInOthers: 12_000,
  /** How deep JSON is nested. SQLite reads no deeper than this, and less than JavaScript. */
  levels: 1000,
}
