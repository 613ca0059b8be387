/*
 * Turns addresses and metadata from the article service into an article object's properties and
 * title, and later picks the picture to show for that object. Metadata is untyped, so values are
 * checked or converted before they are stored, and the banner address is checked again when read.
 * The banner's colour comes from a seed, which prefers the article id in the stored link. The
 * functions share only constant tables and change nothing they are given.
 */
import { textOf } from "#shared/lib/textOf.ts"
import { collapseSpace } from "../content/contentText.ts"
import { classIds } from "../objects/builtinClasses.ts"
import {
  articleCategoryProperty,
  articleIntroProperty,
  articleIssueProperty,
  articleLinkProperty,
  articleQualityProperty,
  articleSourceLinkProperty,
  articleSourceTitleProperty,
} from "../objects/builtinProperties.ts"
import type { ObjectProperties, ObjectRecord } from "../objects/objectRecord.ts"
import { normalizeHttpUrl, parseHttpUrl } from "./httpUrl.ts"
import { type CoverValue, readCover, readIcon } from "./iconsAndCovers.ts"
import { serviceHosts } from "./serviceHosts.ts"

/** An article as the article service describes it. Any of it may be missing or wrong. */
export type ArticleMetadata = Readonly<Record<string, unknown>>

/** With `development`, articles on this machine count too. */
export const parseArticleUrl = (
  text: string,
  development = false,
): { articleId: string; url: string } | null => {
  const url = parseHttpUrl(text)
  if (!url || url.username || url.password) return null
  // The host includes a port that isn't the default, so the service on another port is refused.
  // The local check below uses the hostname, which leaves the port open for development servers.
  const isService = url.protocol === "https:" && url.host === serviceHosts.articles
  const isLocal = development && ["localhost", "127.0.0.1"].includes(url.hostname)
  if (!isService && !isLocal) return null
  // Only the path is matched, so a query doesn't matter for the id, though it stays in the
  // returned address. Anchors at both ends refuse deeper paths.
  const articleId = /^\/zevrin\/articles\/([\w-]{1,128})\/?$/.exec(url.pathname)?.[1]
  return articleId ? { articleId, url: url.href } : null
}

/**
 * The order must match the options of the category property, because slugs and options are paired
 * by index. A slug beyond the last option would throw as soon as this module loads.
 */
const categorySlugs = ["article", "video", "podcast", "tweet", "repo", "pdf", "book", "ai-daily"]

/** The category options in the order of the slugs that the service uses for them. */
const articleCategoryBySlug: ReadonlyMap<string, string> = new Map(
  categorySlugs.map((slug, index) => [slug, articleCategoryProperty.options[index]!.id]),
)

/**
 * Blank text becomes an empty string, which articleProperties filters out and articleTitle passes
 * over for its next choice.
 */
const trimmed = (value: unknown): string => textOf(value).trim()

/** The properties of an article object. Values that the service didn't send aren't set. */
export const articleProperties = (metadata: ArticleMetadata): ObjectProperties => {
  // Scores count from 1 and options from 0, so 4 reads index 3. A missing score gives the index
  // NaN and thus no option. Number would also accept the string "4", so the integer check on the
  // raw value below is what refuses it.
  const quality = articleQualityProperty.options[Number(metadata.qualityScore) - 1]
  // The origin ai-daily decides alone, whatever category was sent with it.
  const slug =
    metadata.origin === "ai-daily" ? "ai-daily" : trimmed(metadata.category).toLowerCase()
  const category = articleCategoryBySlug.get(slug)
  // Chosen options are stored as lists of ids, the others as text. The main link falls back to the
  // raw text if it can't be normalized, but the source link and banner don't.
  const values: [string, unknown][] = [
    [articleQualityProperty.id, Number.isInteger(metadata.qualityScore) && quality && [quality.id]],
    [articleSourceTitleProperty.id, trimmed(metadata.sourceTitle)],
    [articleIssueProperty.id, trimmed(metadata.issueNo)],
    [articleCategoryProperty.id, category && [category]],
    [articleIntroProperty.id, trimmed(metadata.intro)],
    [articleLinkProperty.id, normalizeHttpUrl(metadata.url) ?? trimmed(metadata.url)],
    [articleSourceLinkProperty.id, normalizeHttpUrl(metadata.sourceUrl)],
    ["zevrinBanner", normalizeHttpUrl(metadata.bannerUrl)],
  ]
  // False, undefined, null and empty strings are all dropped here, so a property without a value
  // has no key at all.
  return Object.fromEntries(values.filter(([, value]) => value))
}

/**
 * Each candidate is trimmed before the choice, so a title of spaces gives way to the source title
 * and then to the fixed one.
 */
export const articleTitle = (metadata: ArticleMetadata): string =>
  collapseSpace(trimmed(metadata.title) || trimmed(metadata.sourceTitle) || "AI zevrin文章")

/** The text from which the colour behind an article's banner is computed. */
export const articleSeed = ({ id, properties }: ObjectRecord): string => {
  // Development is allowed here so that local articles also get their seed from the article id.
  // The same article then keeps its colour in different objects; without a readable link, the
  // object's own id serves.
  const link = properties[articleLinkProperty.id]
  return (typeof link === "string" && parseArticleUrl(link, true)?.articleId) || id
}

const articleBannerUrl = ({ properties }: ObjectRecord): string | null =>
  normalizeHttpUrl(properties.zevrinBanner)

/**
 * At most one picture is chosen, and the kind tells which field holds it.
 */
export type ObjectVisual =
  | { readonly kind: "cover"; readonly cover: CoverValue }
  | { readonly kind: "icon"; readonly icon: string }
  | { readonly kind: "banner"; readonly src: string }

/** The picture of an article: what the user chose comes before the banner of the service. */
export const objectVisual = (object: ObjectRecord): ObjectVisual | null => {
  // The class is checked first: other objects get null even if they have a cover or an icon.
  if (object.objectClassId !== classIds.article) return null
  const cover = readCover(object)
  if (cover) return { kind: "cover", cover }
  const icon = readIcon(object)
  if (icon) return { kind: "icon", icon }
  const src = articleBannerUrl(object)
  return src ? { kind: "banner", src } : null
}

/**
 * Null as soon as a cover or icon is set, because objectVisual then returns that instead.
 */
export const articleBanner = (object: ObjectRecord): { src: string; seed: string } | null => {
  const visual = objectVisual(object)
  return visual?.kind === "banner" ? { src: visual.src, seed: articleSeed(object) } : null
}

/**
 * An empty seed uses the fixed text. The remainder is taken at each step, so the hue stays from 0
 * to 359 however long the seed is: for "ab", 97 and then (97 * 31 + 98) % 360 = 225.
 */
export const bannerHue = (seed: string | null | undefined): number => {
  const text = seed || "morvitusk"
  let hue = 0
  for (let i = 0; i < text.length; i++) hue = (hue * 31 + text.charCodeAt(i)) % 360
  return hue
}

export const bannerLight = (seed: string | null | undefined): string =>
  `hsl(${bannerHue(seed)}, 32%, 86%)`

/**
 * The hue is the same as in bannerLight; only saturation and lightness differ, so an article keeps
 * its colour in both appearances.
 */
export const bannerDark = (seed: string | null | undefined): string =>
  `hsl(${bannerHue(seed)}, 18%, 24%)`
