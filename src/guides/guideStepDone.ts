/** What printing asks about the steps of guides; until start-up has read them none is done. */
type StepTest = (guideId: string, stepId: string) => boolean

let test: StepTest = () => false

export const setGuideStepDoneHook = (next: StepTest): void => {
  test = next
}

export const isGuideStepDone: StepTest = (guideId, stepId) => test(guideId, stepId)
