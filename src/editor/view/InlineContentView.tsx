/**
 * Shows text that isn't being edited. Search and printing count the characters in the page, so text must
 * stay unchanged, and links, references and line breaks must be one element each.
 */
import {
  type ComponentType,
  type CSSProperties,
  Fragment,
  type ReactElement,
  type ReactNode,
  useEffect,
} from "react"
import { hashLink, objectPath } from "#core/navigation/links/linkForms.ts"
import { showRefBlock } from "#data/store/refBlocks.ts"
import { needsPlainDrawing, plainDrawingClass } from "#exchange/markdown/drawingLimits.ts"
import { splitHighlightRuns } from "#exchange/markdown/markRuns.ts"
import type { BlockProps } from "#model/blocks/block.ts"
import { contentDisplayText, linkLabel } from "#model/content/contentText.ts"
import type {
  InlineContent,
  InlineMark,
  InlineNode,
  TextNode,
} from "#model/content/inlineContent.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { hasTimestamp, splitTimestamps, type TimestampRun } from "#model/links/videoLinks.ts"
import { objectClassToken } from "#model/objects/classRegistry.ts"
import { knownBlock, linkedObject, livingNote } from "#model/store/outlineState.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { useOutlineContext } from "#outline/state/outlineContext.ts"
import { PathTitle } from "#shared/objectDisplay/TitlePaths.tsx"
import { highlightCssColor, isTextColor } from "../content/colors.ts"
import {
  blockRefClass,
  blockRefText,
  linkClass,
  linkElementAttributes,
  missingReason,
  objectTitleOrMissing,
  refSourceTitle,
} from "../content/linkLooks.ts"
import { MathText } from "./mathTypesetter.tsx"
import "./inlineContent.css"

// Links to objects and to blocks

interface ReferencePreviewProps {
  readonly props: BlockProps | undefined
  readonly caption: string
}

/** Shows a referenced image. Until the view of image blocks is registered, it is only the caption. */
let ReferencePreview: ComponentType<ReferencePreviewProps> = ({ caption }) => caption

export const registerReferencePreview = (view: ComponentType<ReferencePreviewProps>): void => {
  ReferencePreview = view
}

interface WikiLinkChipProps {
  readonly id: string
  readonly label?: string | undefined
}

const WikiLinkChip = ({ id, label }: WikiLinkChipProps) => {
  useLanguage()
  const object = useOutlineStore(state => linkedObject(state, id))
  const gone = missingReason(object)
  return (
    <a
      href={hashLink(objectPath(id))}
      data-wiki-link={id}
      data-wiki-label={label || undefined}
      data-class={objectClassToken(object)}
      // Dragging from a link selects text, as elsewhere.
      draggable={false}
      className="wiki-link"
      style={gone ? { textDecorationLine: "line-through" } : undefined}
      title={gone}
    >
      {label || (object ? <PathTitle title={object.title} /> : objectTitleOrMissing(id))}
    </a>
  )
}

/** References inside references are shown up to this depth, which also ends circles. */
const deepestReference = 2

interface BlockRefChipProps {
  readonly id: string
  /** The number of references around this one. */
  readonly depth: number
  readonly renderInline: (content: InlineContent, depth: number) => ReactNode
}

const BlockRefChip = ({ id, depth, renderInline }: BlockRefChipProps) => {
  useLanguage()
  const { objectId: here } = useOutlineContext()
  const block = useOutlineStore(state => knownBlock(state, id))
  const objectId = useOutlineStore(state => livingNote(state, { blockId: id }))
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
    // A block without text, such as a video, is shown by its name.
    return block.content.length ? renderInline(block.content, depth + 1) : blockRefText(id)
  }
  return (
    // Not an `a` element, which couldn't contain links.
    <span
      data-block-ref={id}
      data-ref-source={(depth === 0 && source) || undefined}
      className={blockRefClass}
    >
      {inside()}
    </span>
  )
}

// Text and its marks

/** Puts the element of a mark around the children. Unknown marks have none. */
const wrapMark = (children: ReactNode, mark: InlineMark, key?: string | number): ReactElement => {
  switch (mark.type) {
    case "bold":
      return <strong key={key}>{children}</strong>
    case "italic":
      return <em key={key}>{children}</em>
    case "strike":
      return <s key={key}>{children}</s>
    case "underline":
      return <u key={key}>{children}</u>
    case "code":
      return (
        <code key={key} className="inline-code">
          {children}
        </code>
      )
    case "highlight": {
      const color = mark.attrs?.color
      const style = color && ({ "--note-hl": highlightCssColor(color) } as CSSProperties)
      return (
        <mark
          key={key}
          className="note-highlight"
          data-color={color || undefined}
          style={style || undefined}
        >
          {children}
        </mark>
      )
    }
    case "textColor": {
      const color = mark.attrs?.color
      if (!isTextColor(color)) break
      return (
        <span key={key} data-text-color={color}>
          {children}
        </span>
      )
    }
    case "link": {
      const attributes = linkElementAttributes(mark.attrs?.href)
      if (!attributes) break
      return (
        <a key={key} {...attributes} className={linkClass}>
          {children}
        </a>
      )
    }
  }
  return <Fragment key={key}>{children}</Fragment>
}

type SeekTo = (seconds: number) => void

const TimestampButton = ({ text, onSeek }: { text: string; onSeek: () => void }) => {
  const name = translate("mediaBlock.jumpTo", { time: text })
  return (
    <button
      type="button"
      data-timestamp=""
      title={name}
      aria-label={name}
      className="cursor-pointer font-mono text-[13px] text-text-blue underline"
      onClick={event => {
        event.stopPropagation()
        onSeek()
      }}
    >
      {text}
    </button>
  )
}

const plainText = (text: string): ReactNode =>
  text.includes("$") ? <MathText text={text} /> : text

const textWithTimestamps = (runs: readonly TimestampRun[], seekTo: SeekTo): ReactNode =>
  runs.map(({ text, seconds }, index) =>
    seconds === undefined ? (
      <Fragment key={index}>{plainText(text)}</Fragment>
    ) : (
      <TimestampButton key={index} text={text} onSeek={() => seekTo(seconds)} />
    ),
  )

const drawText = ({ text, marks = [] }: TextNode, seekTo: SeekTo | undefined): ReactNode => {
  const has = (type: InlineMark["type"]) => marks.some(mark => mark.type === type)
  const isCode = has("code")
  const isSeekable = seekTo && !isCode && !has("link") && hasTimestamp(text)
  let drawn = isSeekable
    ? textWithTimestamps(splitTimestamps(text), seekTo)
    : isCode
      ? text
      : plainText(text)
  if (needsPlainDrawing(text)) drawn = <span className={plainDrawingClass}>{drawn}</span>
  const color = marks.find(({ type }) => type === "textColor")
  if (color && !isCode) drawn = wrapMark(drawn, color)
  return marks.reduce(
    (inner, mark) => (mark.type === "textColor" ? inner : wrapMark(inner, mark)),
    drawn,
  )
}

const renderInline = (content: InlineContent, depth: number): ReactNode => (
  <InlineContentView content={content} depth={depth} />
)

const drawNode = (node: InlineNode, depth: number, seekTo: SeekTo | undefined): ReactNode => {
  switch (node.type) {
    case "text":
      return drawText(node, seekTo)
    case "hardBreak":
      return <br />
    case "blockRef":
      return <BlockRefChip id={node.attrs.id} depth={depth} renderInline={renderInline} />
    case "wikiLink": {
      const chip: ReactNode = <WikiLinkChip id={node.attrs.id} label={linkLabel(node.attrs)} />
      // A link has the colour of its object's type, and its own target.
      return (node.marks ?? []).reduce(
        (inner, mark) =>
          mark.type === "textColor" || mark.type === "link" ? inner : wrapMark(inner, mark),
        chip,
      )
    }
  }
}

interface InlineContentViewProps {
  readonly content: InlineContent
  /** The number of block references around this content. */
  readonly depth?: number
  /** Called when a time stamp in the text is pressed. Without it, time stamps are plain text. */
  readonly onTimestamp?: SeekTo | undefined
}

export const InlineContentView = ({ content, depth = 0, onTimestamp }: InlineContentViewProps) => {
  // An empty text needs a character for its height and for the mouse.
  if (!content.length) return <span className="opacity-0">{"\u200b"}</span>
  const draw = (nodes: InlineContent) =>
    nodes.map((node, index) => (
      <Fragment key={index}>{drawNode(node, depth, onTimestamp)}</Fragment>
    ))
  return (
    <>
      {splitHighlightRuns(content).map(({ highlight, nodes }, index) =>
        highlight ? (
          wrapMark(draw(nodes), highlight, index)
        ) : (
          <Fragment key={index}>{draw(nodes)}</Fragment>
        ),
      )}
      {/* A last line without text would have no height; what a style sheet adds isn't text. */}
      {content.at(-1)!.type === "hardBreak" && <span className="after:content-['\200b']" />}
    </>
  )
}
