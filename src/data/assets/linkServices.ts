/** What other sites tell about a link: the title of a video, or an article to embed. */
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { parseArticleUrl } from "#model/links/articles.ts"
import { type LinkMetadata, oembedUrl, parseOembed } from "#model/links/webEmbeds.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { plainFetch } from "../api/apiClient.ts"
import { requestArticlePreview } from "../api/readEndpoints.ts"
import { selectUnlessWriting, targetAfterWait } from "./selectUnlessWriting.ts"

/** One request for each name and page; one that found nothing is made anew when asked again. */
const keepFound = <Found>() => {
  const answers = new Map<string, Promise<Found | null>>()
  return (name: string, request: () => Promise<Found | null>): Promise<Found | null> => {
    const known = answers.get(name)
    if (known) return known
    const answer = request()
      .catch(() => null)
      .then(found => {
        if (found === null) answers.delete(name)
        return found
      })
    answers.set(name, answer)
    return answer
  }
}

const keepMetadata = keepFound<LinkMetadata>()

export const fetchLinkMetadata = async (link: string): Promise<LinkMetadata | null> => {
  const address = oembedUrl(link)
  if (!address) return null
  return keepMetadata(address, async () => {
    const response = await plainFetch(address, { timeoutMs: 5000 })
    return response.ok ? parseOembed(await response.json()) : null
  })
}

type ArticlePreview = NonNullable<Awaited<ReturnType<typeof requestArticlePreview>>>

const keepPreview = keepFound<ArticlePreview>()

const fetchArticlePreview = async (link: string): Promise<ArticlePreview | null> => {
  const article = parseArticleUrl(link)
  return article && keepPreview(article.articleId, () => requestArticlePreview(link))
}

/** Turns a block that holds an article's link into the embedded article; false when it can't. */
export const linkToZevrinEmbed = async (
  blockId: string,
  link: string,
  pane: string,
): Promise<boolean> => {
  const article = await fetchArticlePreview(link)
  if (!article) {
    showErrorToast(translate("zevrin.previewFailed"))
    return false
  }
  let objectId: string
  try {
    const { ensureZevrinObject } = await import("../objects/byTitle.ts")
    objectId = (await ensureZevrinObject(article)).id
  } catch (error) {
    toastFailure(error)
    return false
  }
  const op = { type: "linkToEmbed", id: blockId, objectId } as const
  const { changed } = dispatch(op, selectUnlessWriting(blockId), targetAfterWait(blockId, pane))
  return changed
}
