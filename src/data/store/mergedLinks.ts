/**
 * When a note is merged into another one, the server changes the links to it. Until a page shows that, its
 * writes have the old links, which must not pass for edits of the changed lines.
 */
import type { LockContext } from "@powersync/common"
import type { BlockRow } from "#exchange/rowMappers.ts"
import { linksAsIn } from "#exchange/storedLinks.ts"
import { idList, inIds, readBlockRows, readRedirects } from "./rowReads.ts"

type Line = Pick<BlockRow, "id" | "content"> & Partial<Pick<BlockRow, "props">>

/** Returns a function that gives earlier rows of these lines the links that the stored ones have. */
export const followLinks = async (tx: LockContext, stored: readonly BlockRow[]) => {
  const redirects = await readRedirects(tx)
  const rows = new Map(stored.map(row => [row.id, row]))
  const next = (id: string) => redirects.get(id)
  return <Row extends Line>(row: Row): Row => {
    const line = rows.get(row.id)
    if (!line || !redirects.size) return row
    return {
      ...row,
      content: linksAsIn(line.content, row.content, next),
      ...("props" in row && { props: linksAsIn(line.props, row.props, next) }),
    }
  }
}

const hasLinks = ({ content }: Line) => content.includes('"wikiLink"')

interface Writes {
  readonly upserts: readonly BlockRow[]
  /** The lines as the page showed them before the edit. */
  readonly seen?: readonly BlockRow[] | undefined
}

export const withPresentLinks = async <W extends Writes>(
  tx: LockContext,
  writes: W,
): Promise<W> => {
  const { seen = [], upserts } = writes
  const linking = new Map(seen.filter(hasLinks).map(({ id, content }) => [id, content]))
  if (!linking.size) return writes
  const stored = await readBlockRows(`b.id ${inIds}`, [idList(linking.keys())], tx)
  const changed = stored.filter(({ id, content }) => content !== linking.get(id))
  if (!changed.length) return writes
  const follow = await followLinks(tx, changed)
  return { ...writes, upserts: upserts.map(follow), seen: seen.map(follow) }
}
