/**
 * Tells the journal's files from others that are named by a date, such as the minutes of a meeting. Those
 * would run into the note of the day, with what else was written on it.
 */
import type { ReadDay } from "#exchange/foreignNotes/dayNames.ts"
import { baseName, withoutExtension } from "#exchange/foreignNotes/noteText.ts"
import { groupBy } from "#shared/lib/groupBy.ts"

/** The names that people give to the folder of their daily notes. */
const usualFolders = new Set(
  [
    "daily|dailies|days|daily notes|daily note|daily journal|journal|journals|diary|diaries",
    "tagebuch|tagebücher|tagesnotizen|tägliche notizen|journal quotidien|notes quotidiennes",
    "diario|diarios|notas diarias|diário|notas diárias|dagboek|dagbok|dziennik|дневник",
    "日记|日記|日志|日誌|每日笔记|每日筆記|每日|デイリーノート|일기",
  ].flatMap(names => names.split("|")),
)

const folderOf = (path: string): string => path.slice(0, -baseName(path).length).replace(/\/$/, "")

/** Also finds "01 - Daily_Notes". */
const isUsualFolder = (name: string): boolean =>
  usualFolders.has(
    name
      .toLowerCase()
      .replace(/[^\p{L}\p{M}]+/gu, " ")
      .trim(),
  )

/** The day that a file's name says, whether it is the journal's or not. */
export const dayOfFile = (path: string, readDay: ReadDay): string | null =>
  readDay(withoutExtension(path)) ?? readDay(baseName(withoutExtension(path)).trim())

export interface JournalPlace {
  readonly folder: string
  /** Whether all files below the folder belong to the journal, and not only those in it and in its years. */
  readonly isWhole: boolean
}

/** Returns the paths of the journal's files. `place` is where applications write them. */
export const journalFiles = (
  paths: readonly string[],
  readDay: ReadDay,
  place: JournalPlace,
): ReadonlySet<string> => {
  const dated = new Map(
    paths.flatMap(path => {
      const day = dayOfFile(path, readDay)
      return day === null ? [] : [[path, day] as const]
    }),
  )
  const start = place.folder ? `${place.folder}/`.toLowerCase() : ""
  const isInPlace = (path: string, day: string): boolean => {
    if (!path.toLowerCase().startsWith(start)) return false
    const below = folderOf(path.slice(start.length))
    return place.isWhole || below === "" || below.includes(day.slice(0, 4))
  }
  const found = [...dated].filter(
    ([path, day]) => isInPlace(path, day) || folderOf(path).split("/").some(isUsualFolder),
  )
  if (found.length > 0 || place.isWhole) return new Set(found.map(([path]) => path))
  // Nothing says where the journal is. It is a folder of nothing but days, and has each day once.
  const together = [...groupBy(paths, folderOf).values()]
    .filter(files => files.every(path => dated.has(path)))
    .flat()
  const days = new Set(together.map(path => dated.get(path)))
  return new Set(days.size === together.length ? together : [])
}
