import { getRouter } from "#core/navigation/routes/router.ts"

/** Whether the route table has a screen for the path. Nothing leads to a place that has none. */
export const hasScreen = (path: string): boolean => Boolean(getRouter().routes[path]?.screen)
