/** How far the user has unfolded a list of sources; it lives as long as the section under a note. */
import { useState } from "react"

export const groupsPerPage = 20

export interface GroupPages {
  /** How many sources show. */
  readonly count: number
  /** Sources that show all that they have. */
  readonly expanded: ReadonlySet<string>
  readonly more: () => void
  readonly restart: () => void
  readonly expand: (sourceId: string) => void
}

export const useGroupPages = (): GroupPages => {
  const [count, setCount] = useState(groupsPerPage)
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set())
  return {
    count,
    expanded,
    more: () => setCount(count + groupsPerPage),
    restart: () => setCount(groupsPerPage),
    expand: sourceId => setExpanded(new Set(expanded).add(sourceId)),
  }
}
