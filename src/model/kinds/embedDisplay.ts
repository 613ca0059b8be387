import type { BlockProps } from "../blocks/block.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import { clampFrameHeight } from "../links/mediaFiles.ts"
import { labelProperties } from "../objects/classRegistry.ts"

/** The note that an embed block shows, to which its content links. */
export const embeddedObjectId = (content: InlineContent): string | undefined =>
  content.find(node => node.type === "wikiLink")?.attrs.id || undefined

export type EmbedDisplay = "card" | "expanded"

export const embedDisplayOf = (props: BlockProps | undefined): EmbedDisplay =>
  props?.display === "expanded" ? "expanded" : "card"

/** The pane of the outline that an expanded embed shows. */
export const embedPaneKey = (pane: string, blockId: string): string => `embed:${pane}:${blockId}`

/** The kinds of panes that stand inside another outline or a list. */
const narrowPanes: readonly string[] = ["embed", "ref", "blockref", "mention", "search", "peek"]

/**
 * Whether an embed may show the whole note. Inside the same note, another embed, a
 * preview or a list it may not.
 */
export const canExpandEmbed = (
  hostPane: string,
  hostObjectId: string,
  embeddedId: string | undefined,
): boolean =>
  embeddedId !== undefined &&
  embeddedId !== hostObjectId &&
  !hostPane.split(":").some(part => narrowPanes.includes(part))

/** The properties that the card of a note shows. */
export const embedCardColumns = (classId: string | undefined): readonly string[] =>
  classId ? [...labelProperties(classId).map(({ id }) => `p:${id}`), "tags"] : []

/** Whether the pane belongs to the list of links to the page's note. */
export const isAmongLinks = (pane: string): boolean => pane.startsWith("ref:")

/** How many objects an embedded note list or a query can be set to show. */
export const previewRowChoices: readonly number[] = [5, 10, 20, 50]

/** The height of the frame of an embedded page. */
export const frameHeightOf = (height: unknown): number =>
  typeof height === "number" && Number.isFinite(height) ? clampFrameHeight(height) : 480
