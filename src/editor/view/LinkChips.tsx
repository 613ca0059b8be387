/** Links to objects and to blocks, as they are drawn outside of the editor. */
import { type ReactNode, useEffect } from "react"
import { hashLink, objectPath } from "#core/navigation/links/linkForms.ts"
import { showRefBlock } from "#data/store/refBlocks.ts"
import { contentDisplayText } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { objectClassToken } from "#model/objects/classRegistry.ts"
import { knownBlock, objectIdOfBlock } from "#model/store/outlineState.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { useOutlineContext } from "#outline/state/outlineContext.ts"
import { PathTitle } from "#shared/objectDisplay/TitlePaths.tsx"
import { blockRefClass } from "../content/linkElement.ts"
import {
  blockRefText,
  missingReason,
  objectTitleOrMissing,
  refSourceTitle,
} from "../content/referenceText.ts"
import { ReferencePreview } from "./referencePreview.ts"

interface WikiLinkChipProps {
  readonly id: string
  readonly label?: string | undefined
}

export const WikiLinkChip = ({ id, label }: WikiLinkChipProps) => {
  useLanguage()
  const object = useOutlineStore(state => state.objects.get(id))
  const gone = missingReason(object)
  return (
    <a
      href={hashLink(objectPath(id))}
      data-wiki-link={id}
      data-wiki-label={label || undefined}
      data-class={objectClassToken(object)}
      // A drag that begins on it selects, as everywhere in the text.
      draggable={false}
      className="wiki-link"
      style={gone ? { textDecorationLine: "line-through" } : undefined}
      title={gone}
    >
      {label || (object ? <PathTitle title={object.title} /> : objectTitleOrMissing(id))}
    </a>
  )
}

/** References within references are drawn as far as here, which also ends circles of them. */
const deepestReference = 2

interface BlockRefChipProps {
  readonly id: string
  /** How many references this one stands in. */
  readonly depth: number
  readonly renderInline: (content: InlineContent, depth: number) => ReactNode
}

export const BlockRefChip = ({ id, depth, renderInline }: BlockRefChipProps) => {
  useLanguage()
  const { objectId: here } = useOutlineContext()
  const block = useOutlineStore(state => knownBlock(state, id))
  const objectId = useOutlineStore(state => objectIdOfBlock(state, id))
  const source = useOutlineStore(({ objects }) => refSourceTitle(objectId, here, objects))

  const isUnknown = block === undefined
  useEffect(() => {
    if (isUnknown) showRefBlock(id)
  }, [isUnknown, id])

  if (block === null) {
    return (
      <span className="text-muted-foreground line-through">
        {translate("refs.referencedBlockDeleted")}
      </span>
    )
  }
  const inside = () => {
    if (!block) return "…"
    if (block.kind === "image") {
      const caption = contentDisplayText(block.content, objectTitleOrMissing)
      return <ReferencePreview props={block.props} caption={caption} />
    }
    if (depth >= deepestReference) return "((…))"
    // Without a text, as a video may be, there would be nothing to see.
    return block.content.length ? renderInline(block.content, depth + 1) : blockRefText(id)
  }
  return (
    // An anchor couldn't hold the links inside.
    <span
      data-block-ref={id}
      data-ref-source={(depth === 0 && source) || undefined}
      className={blockRefClass}
    >
      {inside()}
    </span>
  )
}
