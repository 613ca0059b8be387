/**
 * Rich text that isn't being edited. Search and printing count in what is drawn here: characters of
 * text stay as they are, and a link, a reference or a line break is one element.
 */
import { type CSSProperties, Fragment, type ReactElement, type ReactNode } from "react"
import { hasLongWord, longWordClass } from "#exchange/markdown/drawingLimits.ts"
import { splitHighlightRuns } from "#exchange/markdown/markRuns.ts"
import { linkLabel } from "#model/content/contentText.ts"
import type {
  InlineContent,
  InlineMark,
  InlineNode,
  TextNode,
} from "#model/content/inlineContent.ts"
import { translate } from "#model/i18n/translate.ts"
import { hasTimestamp, splitTimestamps, type TimestampRun } from "#model/links/videoLinks.ts"
import { highlightCssColor, isTextColor } from "../content/colors.ts"
import { linkClass, linkElementAttributes } from "../content/linkElement.ts"
import { BlockRefChip, WikiLinkChip } from "./LinkChips.tsx"
import { MathText } from "./mathTypesetter.tsx"
import "./inlineContent.css"

/** The element of a mark around the children; for an unknown mark only the children. */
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
      onMouseDown={event => event.stopPropagation()}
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
  if (hasLongWord(text)) drawn = <span className={longWordClass}>{drawn}</span>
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
      // A chip has the colour of its class, and it is a link of its own.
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
  /** How many block references this content stands in. */
  readonly depth?: number
  /** Makes the time stamps in the text buttons. */
  readonly onTimestamp?: SeekTo | undefined
}

export const InlineContentView = ({ content, depth = 0, onTimestamp }: InlineContentViewProps) => {
  // Keeps the height of the line, and gives the mouse something to hit.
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
