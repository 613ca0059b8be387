import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { suggestMenuState } from "./suggestState.ts"

/** Keys reach the list before it can be seen, so only its view may come later. */
const SuggestList = lazyComponentKeepLoaded(
  async () => (await import("./SuggestList.tsx")).SuggestList,
)

export const SuggestPopup = () =>
  useStateStore(suggestMenuState, state => state.open) && <SuggestList />
