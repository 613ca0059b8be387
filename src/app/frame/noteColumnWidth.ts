import { wideLayoutRoute } from "#data/prefs/editorPrefs.ts"

type NoteColumnWidth = "full" | "table" | "standard"

/**
 * The greatest width of the column. The classes are written out, since Tailwind only finds whole
 * names.
 */
export const columnWidthClass: Readonly<Record<NoteColumnWidth | "panel", string>> = {
  full: "max-w-[1378px]",
  table: "max-w-[1120px]",
  standard: "max-w-[850px]",
  /** The margins of the panel are narrower. */
  panel: "max-w-[810px]",
}

export const noteColumnWidth = (path: string, wide: boolean): NoteColumnWidth => {
  if (wide && wideLayoutRoute(path)) return "full"
  return path === "/notes" || path === "/tasks" ? "table" : "standard"
}
