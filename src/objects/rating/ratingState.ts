/** The state of the rating dialog, and how keys change it. */
import { wrapIndex } from "#shared/lib/keyLayers.ts"
import { type KeyEvent, pressedKey } from "#shared/lib/pressedKey.ts"

export interface RatingState {
  /** The column on which keys act. */
  readonly column: number
  /** The index of the chosen option in each column, or null. */
  readonly picks: readonly (number | null)[]
  readonly sizes: readonly number[]
  /** The option that each column suggests while it is empty. */
  readonly defaults: readonly number[]
  /** The column whose option is only suggested; it is reset when the user leaves the column. */
  readonly suggested: number | null
}

const withPick = (state: RatingState, column: number, pick: number | null): RatingState => ({
  ...state,
  picks: state.picks.with(column, pick),
})

const enter = (state: RatingState, column: number): RatingState => {
  const size = state.sizes[column]!
  if (state.picks[column] !== null || size === 0) return { ...state, column }
  const suggestion = Math.min(state.defaults[column]!, size - 1)
  return { ...withPick(state, column, suggestion), column, suggested: column }
}

const withoutSuggestion = (state: RatingState): RatingState =>
  state.suggested === null ? state : { ...withPick(state, state.suggested, null), suggested: null }

export const pickOption = (state: RatingState, column: number, option: number): RatingState => {
  const rest = column === state.column ? state : withoutSuggestion(state)
  return { ...withPick(rest, column, option), column, suggested: null }
}

export const startRating = (start: Pick<RatingState, "picks" | "sizes" | "defaults">) =>
  enter({ ...start, column: 0, suggested: null }, 0)

const moveColumn = (state: RatingState, step: 1 | -1): RatingState => {
  const next = wrapIndex(state.column, step, state.sizes.length)
  return next === state.column ? state : enter(withoutSuggestion(state), next)
}

const moveOption = (state: RatingState, step: 1 | -1): RatingState => {
  const { column } = state
  const size = state.sizes[column]!
  if (size === 0) return state
  const pick = state.picks[column] ?? (step > 0 ? -1 : size)
  return pickOption(state, column, Math.min(Math.max(pick + step, 0), size - 1))
}

/** The state after the key; null if the key has no meaning here. */
export const pressRatingKey = (state: RatingState, event: KeyEvent): RatingState | null => {
  const { key, shiftKey } = event
  if (key === "ArrowDown") return moveOption(state, 1)
  if (key === "ArrowUp") return moveOption(state, -1)
  if (key === "ArrowRight") return moveColumn(state, 1)
  if (key === "ArrowLeft") return moveColumn(state, -1)
  if (key === "Tab") return moveColumn(state, shiftKey ? -1 : 1)
  const digit = /^Digit([1-9])$/.exec(pressedKey(event).name)?.[1]
  if (!digit) return null
  const option = Number(digit) - 1
  return option < state.sizes[state.column]! ? pickOption(state, state.column, option) : state
}
