// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { taskDateProperty, taskDeadlineProperty } from "#model/objects/builtinProperties.ts"
import { TooltipProvider } from "#shared/controls/HintTooltip.tsx"
import { TaskMeta } from "./TaskMeta.tsx"

// Draws TaskMeta for pairs of date and deadline and checks the whole text of the page. Each pair
// is drawn twice into the same root, first with today as the hidden day and then with no hidden
// day, so the two texts collected line up with the last two columns of the table.
test("under today's head, rows leave out the day but no time and no end", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  const root = createRoot(document.body.appendChild(document.createElement("div")))
  const today = "2026-03-05"
  const cases: [date: string, deadline: string, words: string, elsewhere: string][] = [
    [today, "", "", "今天"],
    [`${today}T09:00/10:30`, "", "09:00–10:30", "今天 09:00–10:30"],
    [`${today}/2026-03-07`, "", "今天 – 3月7日 周六", "今天 – 3月7日 周六"],
    [`${today}T22:00/2026-03-06T06:00`, "", "22:00 – 明天 06:00", "今天 22:00 – 明天 06:00"],
    ["", today, "截止", "今天截止"],
    ["", `${today}T12:00`, "截止 12:00", "今天截止 12:00"],
    ["", "2026-03-06T12:00", "明天截止 12:00", "明天截止 12:00"],
  ]
  for (const [date, deadline, ...expected] of cases) {
    const properties = { [taskDateProperty.id]: date, [taskDeadlineProperty.id]: deadline }
    const task = { id: "a", title: "a", objectClassId: classIds.task, createdAt: 0, lastUpdated: 0 }
    const words: (string | null)[] = []
    // The order matters: the hidden day comes first because the words column stands before the
    // elsewhere column in each case.
    for (const hideDay of [today, undefined]) {
      await act(async () =>
        root.render(
          <TooltipProvider delay={0}>
            <TaskMeta task={{ ...task, properties }} today={today} hideDay={hideDay} />
          </TooltipProvider>,
        ),
      )
      words.push(document.body.textContent)
    }
    // All cases run in one test, so the date and deadline are passed as the message that tells
    // which one failed.
    expect(words, date + deadline).toEqual(expected)
  }
  await act(async () => root.unmount())
})
