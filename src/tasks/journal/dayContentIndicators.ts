/** Finds out which days of the calendar have a note with text. */
import { useEffect, useReducer, useState } from "react"
import { calendarContent } from "#data/api/readEndpoints.ts"

type NoteIds = ReadonlySet<string>

interface Answer {
  readonly promise: Promise<NoteIds>
  /** Set once the answer is there. The next calendar then has its dots from the start. */
  ids?: NoteIds
}

const mostAnswers = 12
const answers = new Map<string, Answer>()
let answersVersion: number | null = null

const read = async (idsJson: string): Promise<NoteIds> => {
  const objectIds = JSON.parse(idsJson) as string[]
  return new Set(objectIds.length ? (await calendarContent({ objectIds })).ids : [])
}

/** Asks for the same notes only once, until the data change. */
const answerFor = (idsJson: string, dataVersion: number): Answer => {
  if (dataVersion !== answersVersion) answers.clear()
  answersVersion = dataVersion
  const known = answers.get(idsJson)
  if (known) return known
  const answer: Answer = { promise: read(idsJson) }
  answers.set(idsJson, answer)
  answer.promise.then(
    ids => {
      answer.ids = ids
    },
    () => {
      // After a failure, the next calendar asks again.
      if (answers.get(idsJson) === answer) answers.delete(idsJson)
    },
  )
  if (answers.size > mostAnswers) answers.delete(answers.keys().next().value!)
  return answer
}

interface Result {
  readonly key: string
  readonly ids?: NoteIds
  readonly error?: unknown
}

export interface DayContentIndicators {
  /** Absent until the answer is there. */
  readonly ids?: NoteIds | undefined
  readonly error?: unknown
  readonly retry: () => void
}

/** `idsJson` is the sorted list of the notes in question. */
export const useDayContentIndicators = (
  idsJson: string,
  dataVersion: number,
  enabled: boolean,
): DayContentIndicators => {
  const key = `${dataVersion}:${idsJson}`
  const [result, setResult] = useState<Result | null>(null)
  const [attempt, tryAgain] = useReducer((count: number) => count + 1, 0)

  useEffect(() => {
    if (!enabled) return
    let isCurrent = true
    const show = (next: Result) => {
      if (isCurrent) setResult(next)
    }
    answerFor(idsJson, dataVersion).promise.then(
      ids => show({ key, ids }),
      error => show({ key, error }),
    )
    return () => {
      isCurrent = false
    }
  }, [key, idsJson, dataVersion, enabled, attempt])

  const retry = () => {
    setResult(null)
    tryAgain()
  }
  if (!enabled) return { retry }
  if (result?.key === key) return { ids: result.ids, error: result.error, retry }
  return { ids: dataVersion === answersVersion ? answers.get(idsJson)?.ids : undefined, retry }
}
