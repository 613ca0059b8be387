import type { HTMLAttributes, ReactNode } from "react"
import { EditorHost } from "#editor/surface/EditorHost.tsx"
import { InlineContentView } from "#editor/view/InlineContentView.tsx"
import type { Block } from "#model/blocks/block.ts"
import { hasCaption } from "#model/blocks/blockKinds.ts"
import { contentPlainText, isContentEmpty } from "#model/content/contentText.ts"
import { translate } from "#model/i18n/translate.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { startEditingAt } from "../pane/startEditing.ts"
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
  row: { id, pane, block, editing, textClass },
  lang = textLanguageHint(contentPlainText(block.content)),
  before,
  after,
  children = readOnlyText(block),
  className,
  ...attributes
}: TextBoxProps) => (
  // biome-ignore lint/a11y/noStaticElementInteractions: The keyboard reaches it from its neighbours.
  // biome-ignore lint/a11y/useKeyWithClickEvents: The same, and a click does nothing here.
  <div
    data-block-text=""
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

const readOnlyText = ({ kind, content }: Block): ReactNode =>
  hasCaption(kind) ? (
    <Caption kind={kind!}>
      {isContentEmpty(content) ? null : <InlineContentView content={content} />}
    </Caption>
  ) : (
    <InlineContentView content={content} />
  )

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
