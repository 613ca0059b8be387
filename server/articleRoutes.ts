/*
 * Answers requests for article previews out of a fixed table in memory. The address in the query
 * is parsed into an article id, the id is looked up, and the entry goes back as JSON. An address
 * that doesn't parse and an id that isn't in the table end in the same 404.
 */
import { parseArticleUrl } from "#model/links/articles.ts"
import type { Route } from "./http/exchange.ts"
import { failure, json } from "./http/reply.ts"

/**
 * The articles that this server knows, with the values that the article service would tell. It never
 * fetches an address that it is asked about.
 */
const articles: Readonly<Record<string, Readonly<Record<string, unknown>>>> = {
  abc: {
    title: "Notes that outlive their tools",
    sourceTitle: "The Long Now of Text",
    category: "article",
    qualityScore: 5,
    issueNo: "12",
    intro:
      "Why plain outlines are still readable after thirty years, and what that asks of an app.",
    sourceUrl: "https://example.com/long-now-of-text",
  },
  "weekly-review": {
    title: "The weekly review in twenty minutes",
    sourceTitle: "Calm Work",
    category: "video",
    qualityScore: 4,
    issueNo: "13",
    intro: "One pass over the journal, one over the open tasks, and nothing else.",
    sourceUrl: "https://example.com/weekly-review",
  },
  "ai-daily-2024-05-01": {
    title: "AI daily, 1 May 2024",
    origin: "ai-daily",
    intro: "Five short pieces on models that run on your own machine.",
  },
}

const articlePreview = (address: string): Readonly<Record<string, unknown>> | null => {
  const article = parseArticleUrl(address)
  // The id comes from the client. A plain lookup would also find what objects inherit, such as
  // `constructor`, so only the table's own keys count.
  if (!article || !Object.hasOwn(articles, article.articleId)) return null
  // The id and the address come last, so they win over fields of the same name in an entry.
  return { ...articles[article.articleId], articleId: article.articleId, url: article.url }
}

export const articleRoutes: readonly Route[] = [
  {
    method: "GET",
    path: "/api/zevrin/preview",
    handle: ({ url }) => {
      const preview = articlePreview(url.searchParams.get("url") ?? "")
      if (!preview) throw failure(404, "not_found")
      return json(preview)
    },
  },
]
