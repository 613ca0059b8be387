/** Titles that are paths. Lists show the parent path in a paler colour, and its levels can be links. */

import type { ReactNode } from "react"
import { ObjectLink, RouteLink } from "#core/navigation/links/linkClicks.tsx"
import { searchQuery } from "#core/navigation/routes/routes.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { splitTitleParent } from "#model/titles/titlePaths.ts"
import {
  type TitleScope,
  type TitleTree,
  titleAncestors,
  titleTreeOf,
} from "#model/titles/titleTree.ts"

export const useTitlePathIndex = (scope: TitleScope = "notes"): TitleTree =>
  useOutlineStore(({ objects }) => titleTreeOf(objects, scope))

export const PathTitle = ({ title }: { readonly title: string }) => {
  const { parent, leaf } = splitTitleParent(title)
  if (!parent) return <>{title}</>
  return (
    // A line that is too long shortens the parent path, since people look for the name itself.
    <span className="in-[.truncate]:inline-flex in-[.truncate]:max-w-full in-[.truncate]:align-bottom in-[.truncate]:[text-decoration:inherit]">
      <span
        data-path-parent=""
        className="opacity-55 in-[.truncate]:min-w-[2ch] in-[.truncate]:shrink-1000 in-[.truncate]:truncate"
      >
        {parent}
      </span>
      <span className="in-[.truncate]:truncate in-[.truncate]:[text-decoration:inherit]">
        {leaf}
      </span>
    </span>
  )
}

interface PathLinkProps {
  readonly path: string
  /** The object that has this path as its title. Without one, the link leads to a page about the path. */
  readonly objectId?: string | undefined
  readonly className?: string
  readonly children: ReactNode
}

export const PathLink = ({ path, objectId, className, children }: PathLinkProps) =>
  objectId ? (
    <ObjectLink objectId={objectId} className={className}>
      {children}
    </ObjectLink>
  ) : (
    <RouteLink to={`/path${searchQuery({ p: path })}`} data-path-gap="" className={className}>
      {children}
    </RouteLink>
  )

interface TitlePathLinksProps {
  readonly title: string
  readonly tree?: TitleScope
}

/** The levels above a title, as links. Levels of tags have no page of their own. */
export const TitlePathLinks = ({ title, tree = "notes" }: TitlePathLinksProps) => {
  const index = useTitlePathIndex(tree)
  return titleAncestors(index, title).map(({ step, objectId }) => (
    <span key={step.key}>
      {tree === "tags" && !objectId ? (
        <span data-tag-gap="" className="opacity-45">
          {step.label}
        </span>
      ) : (
        <PathLink
          path={step.path}
          objectId={objectId}
          className="opacity-45 hover:underline hover:opacity-100 focus-visible:opacity-100"
        >
          {step.label}
        </PathLink>
      )}
      <span className="opacity-35">/</span>
    </span>
  ))
}
