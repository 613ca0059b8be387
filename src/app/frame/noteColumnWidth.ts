import { wideLayoutRoute } from "#data/prefs/editorPrefs.ts"

type NoteColumnWidth = "full" | "table" | "standard"

/** The most that the reading column takes, written out for the style sheet to find. */
export const columnWidthClass: Readonly<Record<NoteColumnWidth, string>> = {
  full: "max-w-[1378px]",
  table: "max-w-[1120px]",
  standard: "max-w-[850px]",
}

export const noteColumnWidth = (path: string, wide: boolean): NoteColumnWidth => {
  if (wide && wideLayoutRoute(path)) return "full"
  return path === "/notes" || path === "/tasks" ? "table" : "standard"
}
