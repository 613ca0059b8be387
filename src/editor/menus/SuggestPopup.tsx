import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { suggestMenuState } from "./suggestState.ts"

/** Only the view is loaded later: the list handles keys even before it can be seen. */
const SuggestList = lazyComponentKeepLoaded(
  async () => (await import("./SuggestList.tsx")).SuggestList,
)

export const SuggestPopup = () =>
  useStateStore(suggestMenuState, state => state.open) && <SuggestList />
