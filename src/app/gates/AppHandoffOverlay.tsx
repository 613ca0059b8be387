import { lazyWhenOpened } from "#core/navigation/dialogs/lazyComponents.tsx"
import { handOffStore } from "#core/navigation/links/linkSharing.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"

/** The desktop application has the note now; this page steps back until it is wanted. */
export const AppHandoffOverlay = lazyWhenOpened(
  async () => (await import("./AppHandoffScreen.tsx")).AppHandoffScreen,
  () => useStateStore(handOffStore, ({ handedOff }) => handedOff !== null),
)
