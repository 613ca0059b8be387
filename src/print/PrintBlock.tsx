/*
 * Turns blocks into static markup for paper. `PrintOutline` walks a list, puts a marker before
 * each block, lets `PrintBlock` choose the markup for its kind, and then calls itself for the
 * children. Tabs and expanded embeds call `PrintOutline` again from inside a block, so the two are
 * mutually recursive. Objects, assets and the blocks of embedded notes come from the print
 * context, so everything here must be rendered below its provider.
 */
import type { CSSProperties, JSX } from "react"
import { highlightTokens } from "#editor/view/codeHighlighter.ts"
import { InlineContentView } from "#editor/view/InlineContentView.tsx"
import { MathSpan } from "#editor/view/mathTypesetter.tsx"
import type { BlockProps, BlockSpec } from "#model/blocks/block.ts"
import { knownKind } from "#model/blocks/blockKinds.ts"
import { codeLanguageInfo, codeViewOf, isDiagramLanguage } from "#model/blocks/codeLanguages.ts"
import { contentDisplayText, contentPlainText } from "#model/content/contentText.ts"
import { translate } from "#model/i18n/translate.ts"
import { type CalloutType, calloutOf } from "#model/kinds/calloutsAndTabs.ts"
import { embeddedObjectId } from "#model/kinds/embedDisplay.ts"
import { normalizeWidths, type TableCells, tableCellsOf, tableHeaders } from "#model/kinds/table.ts"
import { formatBytes, isPdfFile } from "#model/links/mediaFiles.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { CodeDiagramView } from "#outline/kinds/code/CodeDiagramView.tsx"
import { cellColorOf, itemAt } from "#outline/kinds/table/TableRow.tsx"
import { textOf } from "#shared/lib/textOf.ts"
import "#editor/view/codeColours.css"
import "#outline/kinds/callout/callout.css"
import { isGuideStepDone } from "#guides/guidesStore.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { httpSrc } from "#model/links/httpUrl.ts"
import { displayWidthOf } from "#model/links/mediaFiles.ts"
import { taskLinkTarget, taskStatusOf } from "#model/tasks/taskModel.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { PrintDatabase } from "./PrintDatabase.tsx"
import { type PrintContext, PrintContextProvider, usePrintContext } from "./printContext.ts"
import type { Objects } from "./printDocument.ts"

interface PrintBlockProps {
  readonly block: BlockSpec
}

/**
 * The block's text with the titles of linked objects filled in. It reads the context and is
 * therefore a hook: call it before any early return, as `Picture` does.
 */
const useTextOf = ({ content }: BlockSpec): string => {
  const { objects } = usePrintContext()
  return contentDisplayText(content, id => objects.get(id)?.title)
}

/**
 * Typed by `CalloutType`, so a new type without an icon here doesn't compile.
 */
const calloutIcons: Readonly<Record<CalloutType, string>> = {
  note: "ⓘ",
  tip: "💡",
  important: "★",
  warning: "⚠",
  example: "📖",
}

/**
 * An icon set on the block wins over the one for its type.
 */
const Callout = ({ block: { content, props } }: PrintBlockProps) => {
  const type = calloutOf(props)
  return (
    <div className="print-callout callout-tint" data-callout={type}>
      <span className="print-callout-icon">{textOf(props?.icon) || calloutIcons[type]}</span>
      <div>
        <InlineContentView content={content} />
      </div>
    </div>
  )
}

const Code = ({ block: { content, props } }: PrintBlockProps) => {
  const text = contentPlainText(content)
  const { id } = codeLanguageInfo(textOf(props?.lang))
  // A formula with nothing but spaces goes on to the listing below instead of the typesetter.
  if (id === "math" && text.trim()) return <MathSpan tex={text} display />
  // For languages that aren't diagrams the stored view is ignored, so a `codeView` left over from
  // another language can't hide the text.
  const view = isDiagramLanguage(id) ? codeViewOf(props) : "code"
  const diagram = view !== "code" && <CodeDiagramView lang={id} text={text} props={props} print />
  if (view === "diagram") return diagram
  // If there are no tokens, the text is printed without colours.
  const tokens = highlightTokens(text, id)
  const listing = (
    <pre>
      <code>
        {tokens
          ? tokens.map((token, index) => (
              <span key={index} className={token.className}>
                {token.text}
              </span>
            ))
          : text}
      </code>
    </pre>
  )
  // Reached for "code", where `diagram` is false and renders nothing, and for a view with both,
  // where the diagram follows its text.
  return (
    <>
      {listing}
      {diagram}
    </>
  )
}

const Picture = ({ block }: PrintBlockProps) => {
  const { kind, content, props } = block
  const caption = useTextOf(block)
  const isDiagram = kind === "diagram"
  // A diagram is printed from its stored preview. Without one the whole block is dropped, its
  // caption included, whereas an image that can't be found still leaves its caption.
  if (isDiagram && !props?.previewId) return null
  return (
    <figure>
      <PrintImage
        props={isDiagram ? { ...props, assetId: props?.previewId } : props}
        alt={caption || translate(isDiagram ? "diagram.name" : "mediaBlock.image")}
      />
      {caption && (
        <figcaption className="print-caption">
          <InlineContentView content={content} />
        </figcaption>
      )}
    </figure>
  )
}

const LinkCard = ({ block }: PrintBlockProps) => {
  const { kind, props } = block
  const text = useTextOf(block)
  // The thumbnail is handed over as `src`, because `PrintImage` reads a web address from there
  // when there is no `assetId`. The title falls back to the text of the block.
  return (
    <div className="print-card">
      {kind === "video" && (
        <PrintImage props={{ src: props?.thumbnail }} alt="" className="print-video-cover" />
      )}
      <strong>{textOf(props?.title) || text}</strong>
      <div className="print-url">{textOf(props?.src)}</div>
    </div>
  )
}

const File = ({ block }: PrintBlockProps) => {
  const { kind, props } = block
  const text = useTextOf(block)
  // Audio is tested first, so the check for a PDF matters just for the other files.
  const label = kind === "audio" ? "print.audio" : isPdfFile(props) ? "print.pdf" : "print.file"
  return (
    <div className="print-file">
      <span>{translate(label)}</span> {textOf(props?.name) || text}{" "}
      <small>{formatBytes(props?.bytes)}</small>
    </div>
  )
}

/**
 * Paper has no tabs to press, so all of them are printed one below the other, each under its
 * title. Their children are drawn here, which is why `PrintOutline` skips the children of this
 * kind.
 */
const Tabs = ({ block }: PrintBlockProps) => (
  <div className="print-tabs">
    {block.children?.map((tab, index) => (
      <section key={index}>
        <h4>
          <InlineContentView content={tab.content} />
        </h4>
        <PrintOutline blocks={tab.children ?? []} />
      </section>
    ))}
  </div>
)

/**
 * Whether the text is a number, perhaps with a sign, unit or time. Numbers aren't broken in a
 * table.
 */
const isNumber = (text: string): boolean => /^(?=.*\d)[\d\s.,:/%°+\-−–()\p{Sc}]{1,14}$/u.test(text)

/** Longer words, such as addresses, may be broken anywhere. */
const longestWord = 20

/**
 * The lengths of the unbreakable pieces of a text. Chinese can be broken between any two
 * characters.
 */
const wordLengths = (text: string): readonly number[] =>
  text.split(/[\s\u2e80-\uffff-]+/).map(({ length }) => length)

/** The length of the longest piece that must not be broken. */
const wholeLetters = (content: InlineContent): number => {
  const text = contentPlainText(content)
  // A number counts with its spaces: "1,250 €" gives 7, though split into words its longest piece
  // would be 5.
  if (isNumber(text)) return text.length
  // Words over the limit are left out, since `wrapOf` lets them break; otherwise one long address
  // would shrink the whole table. "Total amount" gives 6. The 1 keeps an empty cell from counting
  // as nothing.
  return Math.max(1, ...wordLengths(text).filter(length => length <= longestWord))
}

/**
 * Must use the same limit as `wholeLetters`. A word of 20 letters is counted there and stays
 * whole; one of 21 isn't counted and may break. With different limits a word could be neither, and
 * stick out of its cell.
 */
const wrapOf = (text: string): CSSProperties["overflowWrap"] =>
  wordLengths(text).some(length => length > longestWord) ? "anywhere" : undefined

/** Font sizes in points: the usual one, and smaller ones for tables with many columns. */
const tableFonts = [11, 9, 8, 7]

/** The width of a page in pixels, minus some space for the indentation of the table. */
const tableWidth = 610
/**
 * Pixels that a column needs besides its letters; 8 columns add 136.
 */
const cellPadding = 17

/** The largest font size at which no word is broken; null if even the smallest is too large. */
const fontThatFits = (cells: TableCells): number | null => {
  // A column needs the room of its longest unbreakable piece. The first row sets the number of
  // columns, and a cell missing from a shorter row counts as empty. There must be at least one
  // row, which `Table` checks before the call.
  const columns = cells[0]!.map((_, column) =>
    Math.max(...cells.map(row => wholeLetters(row[column] ?? []))),
  )
  const letters = columns.reduce((sum, count) => sum + count, 0)
  // A letter is about half as wide as the font is high.
  const widthAt = (points: number) => (letters * points * 4) / 3 / 2 + columns.length * cellPadding
  // `find` takes the first size that fits, so `tableFonts` must run from large to small. With 8
  // columns of 10 letters, 80 in all, 9 points need 480 + 136 = 616 pixels, just over 610; 8
  // points need about 563, so the result is 8.
  return tableFonts.find(points => widthAt(points) <= tableWidth) ?? null
}

const Table = ({ block }: PrintBlockProps) => {
  const { props } = block
  const cells = tableCellsOf(block)
  // Also guards the uses of `cells[0]!` further down.
  if (!cells?.length) return null
  const headers = tableHeaders(props)
  const font = fontThatFits(cells)
  const rows = cells.map((line, row) => (
    <tr key={row}>
      {line.map((content, column) => {
        // The cell in the corner is a header if either the row or the column is.
        const isHeader = (headers.row && row === 0) || (headers.column && column === 0)
        const Cell = isHeader ? "th" : "td"
        // Anything but "center" or "right" ends up as left, including a column without a stored
        // value.
        const align = itemAt(props?.align, column)
        const text = contentPlainText(content)
        return (
          <Cell
            key={column}
            data-number={isNumber(text) ? "" : undefined}
            style={{
              textAlign: align === "center" || align === "right" ? align : "left",
              background: cellColorOf(itemAt(props?.cellColors, row), column),
              overflowWrap: wrapOf(text),
            }}
          >
            <InlineContentView content={content} />
          </Cell>
        )
      })}
    </tr>
  ))
  // Each page begins with the header row again.
  const headRows = headers.row ? 1 : 0
  // If no size fits, the smallest is used and `data-whole-words` is left off, so the styles can
  // tell the two cases apart. Column widths are fractions: 0.25 becomes 25%.
  return (
    <table
      data-whole-words={font ? "" : undefined}
      style={{ fontSize: `${font ?? tableFonts.at(-1)}pt` }}
    >
      <colgroup>
        {normalizeWidths(props?.colWidths, cells[0]!.length).map((width, column) => (
          <col key={column} style={{ width: `${width * 100}%` }} />
        ))}
      </colgroup>
      <thead>{rows.slice(0, headRows)}</thead>
      <tbody>{rows.slice(headRows)}</tbody>
    </table>
  )
}

/**
 * Three outcomes: a live database is drawn as its table, a note set to "expanded" with its blocks,
 * and anything else as a card with just the link.
 */
const Embed = ({ block: { content, props } }: PrintBlockProps) => {
  const context = usePrintContext()
  const id = embeddedObjectId(content) ?? ""
  const object = context.objects.get(id)
  if (object && isLive(object) && object.objectClassId === classIds.database) {
    return <PrintDatabase object={object} viewId={textOf(props?.viewId) || null} />
  }
  // Undefined when the embed isn't expanded or its blocks weren't collected; both lead to the
  // plain card.
  const blocks = props?.display === "expanded" ? context.embeds.get(id) : undefined
  // The blocks inside get a context without embeds, so an expanded note within them prints as a
  // card. This ends the recursion when two notes embed each other. Databases inside are still
  // drawn, since they are decided before `embeds` is read. `data-long` is present, though empty,
  // as soon as there are blocks.
  return (
    <div className="print-card" data-long={blocks && ""}>
      {blocks ? (
        <>
          <strong>
            <InlineContentView content={content} />
          </strong>
          <PrintContextProvider value={{ ...context, embeds: new Map() }}>
            <PrintOutline blocks={blocks} />
          </PrintContextProvider>
        </>
      ) : (
        <InlineContentView content={content} />
      )}
    </div>
  )
}

/** The content of a block, without its marker. */
export const PrintBlock = ({ block }: PrintBlockProps): JSX.Element => {
  const text = <InlineContentView content={block.content} />
  // There is no default case on purpose of the types: with `JSX.Element` as the result, a new kind
  // that isn't handled here fails to compile.
  switch (knownKind(block.kind)) {
    case "h1":
    case "h2":
      // The two largest headings share a level, because the title of the article already takes
      // `h1`.
      return <h2>{text}</h2>
    case "h3":
      return <h3>{text}</h3>
    case "h4":
      return <h4>{text}</h4>
    case "divider":
      return <hr />
    case "quote":
      return <blockquote>{text}</blockquote>
    case "callout":
      return <Callout block={block} />
    case "code":
      return <Code block={block} />
    case "diagram":
    case "image":
      return <Picture block={block} />
    case "video":
    case "bookmark":
    case "tweet":
    case "webembed":
      return <LinkCard block={block} />
    case "file":
    case "audio":
      return <File block={block} />
    case "tabs":
      return <Tabs block={block} />
    case "tab":
      // Reached for a tab that stands in an ordinary list; inside a tabs block, `Tabs` draws the
      // title itself.
      return <strong>{text}</strong>
    case "table":
      return <Table block={block} />
    case "query":
      return <div className="print-card">{translate("query.printNote")}</div>
    case "embed":
      return <Embed block={block} />
    case "done":
      return <span className="print-done">{text}</span>
    case undefined:
    case "todo":
    case "numbered":
    case "bullet":
    case "task":
    case "guideStep":
      // These kinds differ in their marker alone, which `markerOf` supplies.
      return text
  }
}

interface PrintImageProps {
  readonly props: BlockProps | undefined
  readonly alt: string
  readonly className?: string
  readonly style?: CSSProperties
}

/** A picture; nothing if it can't be loaded. */
export const PrintImage = ({ props, alt, ...look }: PrintImageProps) => {
  const { assets } = usePrintContext()
  // An `assetId` takes precedence. If the map has no entry for it, nothing is drawn, even if the
  // props also hold a web address.
  const src = props?.assetId ? assets.get(String(props.assetId)) : httpSrc(props)
  return src ? <img src={src} alt={alt} width={displayWidthOf(props)} {...look} /> : null
}

/** The numbers of numbered blocks. Each run of them begins with 1. */
const numbersOf = (blocks: readonly BlockSpec[]): number[] => {
  // For numbered, numbered, bullet, numbered the result is 1, 2, 0, 1. Any other kind resets the
  // count, and its 0 is never shown. Children are counted in their own list, so they don't
  // interrupt the run of their parents.
  let last = 0
  return blocks.map(({ kind }) => (last = kind === "numbered" ? last + 1 : 0))
}

/** A task block without a linked task counts as open. */
const isTaskDone = (content: InlineContent, objects: Objects): boolean => {
  // A link to a task that isn't among the objects counts as open too.
  const task = objects.get(taskLinkTarget(content) ?? "")
  return task !== undefined && taskStatusOf(task) === "done"
}

/**
 * Props come from stored data and may be absent or of another type; without both strings the step
 * counts as not done.
 */
const isStepDone = ({ guide, step }: BlockProps = {}): boolean =>
  typeof guide === "string" && typeof step === "string" && isGuideStepDone(guide, step)

/**
 * The character before a block. An empty string means no marker, and `PrintOutline` then leaves
 * out the element as well.
 */
const markerOf = (
  { kind, content, props }: BlockSpec,
  number: number,
  { objects, documentLayout }: Pick<PrintContext, "objects" | "documentLayout">,
): string => {
  switch (kind) {
    case "numbered":
      return `${number}.`
    case "todo":
      return "☐"
    case "guideStep":
      return isStepDone(props) ? "☑" : "☐"
    case "done":
      return "☑"
    case "task":
      return isTaskDone(content, objects) ? "☑" : "☐"
    default:
      // In the document layout just explicit bullets keep their dot, so paragraphs, headings and
      // pictures stand without one. In the outline layout all of these get it.
      return documentLayout && kind !== "bullet" ? "" : "•"
  }
}

/** Blocks with all their children, including folded ones. */
export const PrintOutline = ({ blocks }: { readonly blocks: readonly BlockSpec[] }) => {
  const context = usePrintContext()
  // Ends the recursion and avoids an empty list element. It must stay below the hook above, which
  // has to run on each render.
  if (!blocks.length) return null
  // Worked out for the whole list at once, since a number depends on the blocks before it.
  const numbers = numbersOf(blocks)
  return (
    <ul className="print-outline">
      {blocks.map((block, index) => {
        const { kind, content, children } = block
        const marker = markerOf(block, numbers[index]!, context)
        // Code gets no language hint, as its text isn't prose. The marker is hidden from assistive
        // technology. Children follow outside the line, so that they're nested under the block
        // rather than part of its content.
        return (
          <li key={index} className="print-block">
            <div className="print-line" data-kind={kind}>
              {marker && (
                <span aria-hidden className="print-marker">
                  {marker}
                </span>
              )}
              <div
                className="print-content"
                lang={kind === "code" ? undefined : textLanguageHint(contentPlainText(content))}
              >
                <PrintBlock block={block} />
              </div>
            </div>
            {kind !== "tabs" && children && <PrintOutline blocks={children} />}
          </li>
        )
      })}
    </ul>
  )
}
