import type { HTMLAttributes, ReactNode } from "react"
import { EditorHost } from "#editor/surface/EditorHost.tsx"
import { InlineContentView } from "#editor/view/InlineContentView.tsx"
import type { Block } from "#model/blocks/block.ts"
import { hasCaption } from "#model/blocks/blockKinds.ts"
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
  /** Guessed from the text unless it is given; null for what is in no language. */
  readonly lang?: string | null
  readonly before?: ReactNode
  readonly after?: ReactNode
  /** The text while it isn't edited, where that differs from the usual. */
  readonly children?: ReactNode
}

const editor = attributeSelector("blockEditor")

/** Browsers give a finger's tap to the bullet or checkbox beside a text that seems not to want any. */
const takeTap = () => {}

/** Where the text of a block is read and written. */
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
      // Around the editor there is more of the box, where the press would take the caret away.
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
  if (!hasCaption(kind)) return drawText(block, pane)
  return <Caption kind={kind!}>{isContentEmpty(content) ? null : drawText(block, pane)}</Caption>
}

const drawText = (block: Block, pane: string): ReactNode =>
  hasTimestamp(contentPlainText(block.content)) ? (
    <TimedText block={block} pane={pane} />
  ) : (
    <InlineContentView content={block.content} />
  )

/** Under a video that shows here, the times in the text are where it can be taken to. */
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
