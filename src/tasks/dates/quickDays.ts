import { addDays, nextMonday } from "#model/dates/dayMath.ts"

/** The days that tasks are most often put off to, by their names. */
export const quickDays = (today: string) =>
  [
    ["dates.today", today],
    ["dates.tomorrow", addDays(today, 1)],
    ["tasks.nextMonday", nextMonday(today)],
  ] as const
