/** The notes whose titles hold the query: the same title first, then those that begin with it. */
export const rankGraphMatches = <Node extends { readonly title: string }>(
  nodes: readonly Node[],
  query: string,
  limit = 20,
): Node[] => {
  const wanted = query.trim().toLocaleLowerCase()
  if (!wanted) return []
  const rank = (title: string) => (title === wanted ? 0 : title.startsWith(wanted) ? 1 : 2)
  return nodes
    .map(node => ({ node, title: node.title.toLocaleLowerCase() }))
    .filter(({ title }) => title.includes(wanted))
    .sort((a, b) => rank(a.title) - rank(b.title) || a.title.length - b.title.length)
    .slice(0, limit)
    .map(({ node }) => node)
}
