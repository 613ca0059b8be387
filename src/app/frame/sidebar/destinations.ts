/*
 * Holds the sidebar's main places as constant data, so that adding or moving an entry changes the
 * navigation without other code here.
 */
import {
  Activity,
  CalendarDays,
  CircleCheck,
  Text as Lines,
  type LucideIcon,
  Waypoints,
} from "lucide-react"
import { queryValue } from "#core/navigation/routes/routes.ts"
import type { MessageKey } from "#model/i18n/messages.ts"

/**
 * The label is a message key, not text, so the list does not depend on the language.
 */
interface Destination {
  readonly path: string
  readonly label: MessageKey
  readonly icon: LucideIcon
  /** Unless it is so at exactly its path. */
  readonly isActive?: (path: string, href: string) => boolean
}

/** The main places, in display order. */
export const destinations: readonly Destination[] = [
  {
    path: "/journal",
    label: "appSidebar.journal",
    icon: CalendarDays,
    // The slash matters: "/journal/x" counts, "/journals" does not.
    isActive: path => path === "/journal" || path.startsWith("/journal/"),
  },
  { path: "/tasks", label: "appSidebar.tasks", icon: CircleCheck },
  {
    path: "/notes",
    label: "appSidebar.allObjects",
    icon: Lines,
    // With a type in the query, the entry is not marked.
    isActive: (path, href) => path === "/notes" && !queryValue(href, "type"),
  },
  { path: "/graph", label: "appSidebar.globalGraph", icon: Waypoints },
  { path: "/health-check", label: "healthCheck.title", icon: Activity },
]
