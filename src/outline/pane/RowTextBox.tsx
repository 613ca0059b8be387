/*
 * Shows the text of a block and puts an EditorHost in its place while the row is edited. A press
 * outside the editor goes to startEditingAt, and the result comes back as the isEditing prop, so
 * no editing state is kept here. At rest, code appears as preformatted plain text, kinds with a
 * caption go through Caption, and other content is rendered inline.
 */
import type { ReactNode } from "react"
import { EditorHost } from "#editor/surface/EditorHost.tsx"
import { InlineContentView } from "#editor/view/InlineContentView.tsx"
import { hasCaption } from "#model/blocks/blockKinds.ts"
import { contentPlainText, isContentEmpty } from "#model/content/contentText.ts"
import { translate } from "#model/i18n/translate.ts"
import { calloutOf } from "#model/kinds/calloutsAndTabs.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { CalloutIcon } from "../callout/CalloutIcon.tsx"
import type { RowLayout } from "./rowLayout.ts"
import type { RowView } from "./rowView.ts"
import { startEditingAt } from "./startEditing.ts"

interface RowTextBoxProps {
  readonly id: string
  readonly pane: string
  readonly view: RowView
  readonly isEditing: boolean
  readonly layout: RowLayout
  /** Stands before the text. */
  readonly children: ReactNode
}

/**
 * Used with closest, so a press on anything nested in the editor counts as inside it and is left
 * to the editor.
 */
const editor = attributeSelector("blockEditor")

/** Browsers give a finger's tap to the bullet or checkbox beside a text that seems not to want any. */
const takeTap = () => {}

export const RowTextBox = ({
  id,
  pane,
  view: { block, faint },
  isEditing,
  layout,
  children,
}: RowTextBoxProps) => {
  const { kind, content } = block
  // Code gets no language hint from its text. Editing is tested before this flag below, so a code
  // block being edited shows the editor and not the pre element.
  const isCode = kind === "code"
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: The keyboard reaches it from its neighbours.
    // biome-ignore lint/a11y/useKeyWithClickEvents: The same, and a click does nothing here.
    <div
      data-block-text=""
      data-callout={kind === "callout" ? calloutOf(block.props) : undefined}
      lang={isCode ? undefined : textLanguageHint(contentPlainText(content))}
      className={classNames("row-text", layout.text, faint && "text-muted-foreground")}
      onMouseDown={event => {
        // Around the editor there is more of the box, where the press would take the caret away.
        if (!(event.target as Element).closest(editor)) startEditingAt(pane, id, event)
      }}
      onClick={takeTap}
    >
      {kind === "callout" && <CalloutIcon type={calloutOf(block.props)} icon={block.props?.icon} />}
      {children}
      {isEditing ? (
        <EditorHost id={id} />
      ) : isCode ? (
        <pre>{contentPlainText(content)}</pre>
      ) : hasCaption(kind) ? (
        <Caption kind={kind!}>
          {isContentEmpty(content) ? null : <InlineContentView content={content} />}
        </Caption>
      ) : (
        <InlineContentView content={content} />
      )}
    </div>
  )
}

/**
 * A captioned kind that isn't listed here gets the mark for video.
 */
const captionMarks: Readonly<Record<string, string>> = {
  image: "data-image-caption",
  file: "data-file-caption",
  audio: "data-audio-caption",
  diagram: "data-diagram-caption",
}

/**
 * The placeholder depends on children being null. RowTextBox therefore tests for empty content
 * itself: an InlineContentView element is never null, even if it shows nothing.
 */
const Caption = ({ kind, children }: { readonly kind: string; readonly children: ReactNode }) => {
  // Decides only the wording of the placeholder: an image or diagram asks for a caption, an audio
  // block or file for a description.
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
