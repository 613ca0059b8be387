import type { InlineContent } from "#model/content/inlineContent.ts"
import { readStoredContent } from "#model/content/storedContent.ts"
import type { SqlValue } from "../store/buckets.ts"

/** What a block's stored content says, whatever state it is in. */
export const readContent = (content: SqlValue | undefined): InlineContent =>
  typeof content === "string" ? readStoredContent(content) : []
