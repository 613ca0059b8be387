/** Asks other sites about a link: for the title of a video, or for an article to embed. */
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { parseArticleUrl } from "#model/links/articles.ts"
import { type LinkMetadata, oembedUrl, parseOembed } from "#model/links/webEmbeds.ts"
import { findBlock, resolvePane, selectionState } from "#model/store/outlineState.ts"
import {
  type AfterEdit,
  type DispatchTarget,
  dispatch,
  outlineStore,
} from "#model/store/outlineStore.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import { plainFetch } from "../api/apiClient.ts"
import { requestArticlePreview } from "../api/readEndpoints.ts"

/**
 * Remembers the answer for each name and page. A request that found nothing is repeated when asked
 * again.
 */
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

/** Adds the title and picture of the linked page to a block that is already shown. */
export const describeLinkBlock = async (id: string, src: string): Promise<void> => {
  const meta = await fetchLinkMetadata(src)
  const found = meta && findBlock(outlineStore.getState().trees, id)
  if (!found) return
  const { objectId, part } = found
  dispatch({ type: "describeLink", id, src, meta: { ...meta } }, undefined, { objectId, part })
}

type ArticlePreview = NonNullable<Awaited<ReturnType<typeof requestArticlePreview>>>

const keepPreview = keepFound<ArticlePreview>()

const fetchArticlePreview = async (link: string): Promise<ArticlePreview | null> => {
  const article = parseArticleUrl(link)
  return article && keepPreview(article.articleId, () => requestArticlePreview(link))
}

/**
 * Turns a block with a link to an article into the embedded article. False when that isn't
 * possible.
 */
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

// Edits that wait for an answer of the server. By then the page may show another note

/** The pane if it still shows the block, else the note that holds the block. */
const targetAfterWait = (id: string, pane: string): DispatchTarget => {
  const state = outlineStore.getState()
  const found = findBlock(state.trees, id)
  const isShown = resolvePane(state, pane)?.tree.blocks.has(id)
  return isShown || !found ? pane : { objectId: found.objectId, part: found.part }
}

/**
 * Selects the changed block, unless the user writes in another one by now: the next letters would
 * be commands for the selected block.
 */
const selectUnlessWriting =
  (id: string): AfterEdit =>
  (_result, pane, next) => {
    const { editing } = outlineStore.getState()
    const isShown = resolvePane(next, pane)?.tree.blocks.has(id)
    if (!isShown || (editing && editing.id !== id)) return null
    return { editing: null, ...selectionState(next, { pane, anchor: id, head: id }) }
  }
