import { type InlineContent, readStoredContent } from "#model/content/inlineContent.ts"
import type { SqlValue } from "../store/buckets.ts"

/** What a block's stored content says, whatever state it is in. */
export const readContent = (content: SqlValue | undefined): InlineContent =>
  typeof content === "string" ? readStoredContent(content) : []
