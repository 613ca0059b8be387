import { useEffect, useState } from "react"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { expectToday, isIdle, noteOfToday } from "#objects/page/todaysPage.ts"

/** Makes today's note where it is missing; after a failure not again. Who has begun nothing else writes in it. */
export const useTodaysNote = (missingDay: string | null): void => {
  const [failedDay, setFailedDay] = useState<string | null>(null)
  const day = missingDay === failedDay ? null : missingDay
  useEffect(() => {
    if (!day) return
    if (isIdle()) expectToday()
    noteOfToday(day).catch(error => {
      showSaveFailure(error)
      setFailedDay(day)
    })
  }, [day])
}
