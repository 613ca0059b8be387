/** Reads from the fields of a note when it was written and changed. */
import { readUsualDay } from "./dayNames.ts"
import { type NoteField, type NoteFields, textsOf } from "./noteFields.ts"

export interface NoteTimes {
  /** ISO texts. */
  readonly createdAt?: string
  readonly changedAt?: string
  /** The other fields. */
  readonly rest: NoteFields
}

const names: Readonly<Record<string, "createdAt" | "changedAt">> = {
  created: "createdAt",
  "created at": "createdAt",
  "date created": "createdAt",
  updated: "changedAt",
  "updated at": "changedAt",
  modified: "changedAt",
  "date modified": "changedAt",
}

const isoTime = /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d)(:\d\d(?:\.\d{1,9})?)?\s?(Z|[+-]\d\d:?\d\d)?$/i

/** Noon is the same day in nearly all time zones. */
export const noonOf = (day: string): string => `${day}T12:00:00.000Z`

const timeOf = ({ lines }: NoteField): string | null => {
  const [text = "", ...others] = textsOf(lines) ?? []
  if (others.length > 0) return null
  const [, day, minutes, seconds = ":00", zone = "Z"] = isoTime.exec(text) ?? []
  if (day === undefined) {
    const usual = readUsualDay(text)
    return usual && noonOf(usual)
  }
  const time = Date.parse(`${day}T${minutes}${seconds}${zone.toUpperCase()}`)
  return Number.isNaN(time) ? null : new Date(time).toISOString()
}

/** Of a daily note, only what its day says already is taken out of the fields. */
export const noteTimes = (fields: NoteFields, day: string | null): NoteTimes => {
  const times: { createdAt?: string; changedAt?: string } = {}
  const rest = fields.filter(field => {
    const name = field.name.toLowerCase().replace(/[\s_-]+/g, " ")
    const key = names[name]
    if (!key && !(day !== null && name === "date")) return true
    const time = timeOf(field)
    if (time === null) return true
    if (day !== null) return !time.startsWith(day)
    if (!key || times[key] !== undefined) return true
    times[key] = time
    return false
  })
  return { ...times, rest }
}
