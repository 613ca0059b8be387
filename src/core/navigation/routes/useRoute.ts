import { useStateStore } from "#model/store/useOutlineStore.ts"
import type { RouterState } from "./createRouter.ts"
import { getRouter } from "./router.ts"

export const useRoute = <Slice>(selector: (state: RouterState) => Slice): Slice =>
  useStateStore(getRouter().store, selector)

/** The path parameters of the screen's own place; its row of the route table says which. */
export const useRouteParams = <Params extends object>(): Params =>
  useRoute(({ shown }) => shown?.params) as Params

export const useRouteSearch = <Search extends object>(): Search =>
  useRoute(({ shown }) => shown?.search) as Search
