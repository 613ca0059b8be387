import { useRoute } from "#core/navigation/routes/useRoute.ts"

/** The path with its query, without the hash. */
export const useLocationHref = (): string =>
  useRoute(({ location }) => location.pathname + location.query)

export const useLocationPath = (): string => useRoute(({ location }) => location.pathname)
