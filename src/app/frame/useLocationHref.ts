import { useLocation } from "@tanstack/react-router"

/** The path with its query, without the hash. */
export const useLocationHref = (): string =>
  useLocation({ select: ({ pathname, searchStr }) => pathname + searchStr })

export const useLocationPath = (): string => useLocation({ select: ({ pathname }) => pathname })
