import type { HTMLAttributes, ReactNode } from "react"
import { EditorHost } from "#editor/surface/EditorHost.tsx"
import { InlineContentView } from "#editor/view/InlineContentView.tsx"
import type { Block } from "#model/blocks/block.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import { isInScope } from "#model/blocks/treeReading.ts"
import { contentPlainText, isContentEmpty } from "#model/content/contentText.ts"
import { translate } from "#model/i18n/translate.ts"
import { hasTimestamp, videoAncestor } from "#model/links/videoLinks.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { requestSeek } from "../media/videoPlayer.tsx"
import { startEditingAt } from "../pane/startEditing.ts"
import { useOutlineContext } from "../state/outlineContext.ts"
import type { RowContext } from "./rowKind.ts"

interface TextBoxProps extends Omit<HTMLAttributes<HTMLDivElement>, "lang"> {
  readonly row: RowContext
  /**
   * The language for screen readers and line breaking; guessed from the text when it isn't given,
   * null for a text in no language.
   */
  readonly lang?: string | null
  readonly before?: ReactNode
  readonly after?: ReactNode
  /** Shown in place of the usual text while nobody writes in it. */
  readonly children?: ReactNode
}

const editor = attributeSelector("blockEditor")

/**
 * Without a click handler a browser may take a finger's tap on the text for one on the bullet or
 * checkbox beside it.
 */
const takeTap = () => {}

/** The box in which the text of a block is shown and edited. */
export const TextBox = ({
  row: { id, pane, block, editing, textClass, textRole },
  lang = textLanguageHint(contentPlainText(block.content)),
  before,
  after,
  children = readOnlyText(block, pane),
  className,
  ...attributes
}: TextBoxProps) => (
  // biome-ignore lint/a11y/noStaticElementInteractions: The keyboard reaches it from its neighbours.
  // biome-ignore lint/a11y/useKeyWithClickEvents: The same, and a click does nothing here.
  <div
    data-block-text=""
    {...textRole}
    lang={lang ?? undefined}
    className={classNames(textClass, className)}
    onMouseDown={event => {
      // The box is larger than the editor. A press beside the editor puts the caret into it; one
      // inside is the editor's own.
      if (!(event.target as Element).closest(editor)) startEditingAt(pane, id, event)
    }}
    onClick={takeTap}
    {...attributes}
  >
    {before}
    {editing ? <EditorHost id={id} /> : children}
    {after}
  </div>
)

const readOnlyText = (block: Block, pane: string): ReactNode => {
  const { kind, content } = block
  if (!kindHolds(kind, "caption")) return drawText(block, pane)
  return <Caption kind={kind!}>{isContentEmpty(content) ? null : drawText(block, pane)}</Caption>
}

const drawText = (block: Block, pane: string): ReactNode =>
  hasTimestamp(contentPlainText(block.content)) ? (
    <TimedText block={block} pane={pane} />
  ) : (
    <InlineContentView content={block.content} />
  )

/**
 * Times in a text under a video are buttons that take the video there, as long as the video is
 * shown in this pane.
 */
const TimedText = ({ block, pane }: { readonly block: Block; readonly pane: string }) => {
  const { tree } = useOutlineContext()
  const video = useOutlineStore(({ trees, panes }) => {
    const blocks = trees.get(tree)
    const id = blocks ? videoAncestor(blocks, block.id) : null
    return blocks && isInScope(blocks, panes.get(pane)?.scope ?? null, id) ? id : null
  })
  return (
    <InlineContentView
      content={block.content}
      onTimestamp={video ? seconds => requestSeek(video, pane, seconds) : undefined}
    />
  )
}

const captionMarks: Readonly<Record<string, string>> = {
  image: "data-image-caption",
  file: "data-file-caption",
  audio: "data-audio-caption",
  diagram: "data-diagram-caption",
}

const Caption = ({ kind, children }: { readonly kind: string; readonly children: ReactNode }) => {
  const isPicture = kind === "image" || kind === "diagram"
  return (
    <span {...{ [captionMarks[kind] ?? "data-video-caption"]: "" }}>
      {children ?? (
        <span data-caption-placeholder="" className="text-muted-foreground">
          {translate(isPicture ? "blockRow.addACaption" : "mediaBlock.addDescription")}
        </span>
      )}
    </span>
  )
}
