/*
 * Draws a bookmark block as a card with the site's icon, an editable title and a line naming the
 * author and host. The address comes from the block's props and the title from its content, so
 * editing the title leaves the link alone. The title area switches between the editor, the written
 * title and the bare address, depending on whether the block is being edited and whether it has
 * content.
 */
import { Link } from "lucide-react"
import { useState } from "react"
import { EditorHost } from "#editor/surface/EditorHost.tsx"
import { InlineContentView } from "#editor/view/InlineContentView.tsx"
import { contentPlainText, isContentEmpty } from "#model/content/contentText.ts"
import { translate } from "#model/i18n/translate.ts"
import { httpSrc, urlHostLabel } from "#model/links/httpUrl.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { OpenInBrowserButton } from "../../media/MediaButtons.tsx"
import { startEditingAt } from "../../pane/startEditing.ts"
import type { RowContext } from "../rowKind.ts"
import "./bookmark.css"

/** A web page as a card. Its title is the text of the block and can be edited there. */
export const BookmarkCard = ({ id, block, pane, editing, textClass }: RowContext) => {
  const { content, props } = block
  // Can be undefined. The links then have no href, the host is empty, the icon falls back to the
  // generic one and the button for the browser is left out.
  const url = httpSrc(props)
  const host = url ? urlHostLabel(url) : ""
  // Decides what stands in for a title: a hint beside the editor while editing, otherwise the
  // address itself in a muted colour.
  const isUntitled = isContentEmpty(content)
  const author = textOf(props?.author)
  // Shared by both links of the card. They lead to the same page, so the lower one is also taken
  // out of the tab order and the keyboard stops there just once.
  const page = { target: "_blank", rel: "noopener noreferrer", draggable: false }
  return (
    <div
      data-block-text=""
      lang={textLanguageHint(contentPlainText(content)) ?? undefined}
      className={classNames(textClass, "bookmark-row")}
    >
      <div data-bookmark-card="" className="bookmark-card" data-widget="">
        <a href={url} {...page} aria-label={host} className="bookmark-icon">
          <SiteIcon key={url} url={url} />
        </a>
        <div className="bookmark-text">
          {/* biome-ignore lint/a11y/noStaticElementInteractions: The keyboard comes from the neighbours. */}
          <div
            data-bookmark-title=""
            className="bookmark-title"
            onMouseDown={event => {
              // While the title is being edited, a press is left to the editor, which places the
              // caret itself.
              if (!editing) startEditingAt(pane, id, event)
            }}
          >
            {editing && (
              <>
                <EditorHost id={id} />
                {isUntitled && (
                  <span aria-hidden className="bookmark-placeholder">
                    {translate("mediaBlock.addTitle")}
                  </span>
                )}
              </>
            )}
            {!editing && !isUntitled && <InlineContentView content={content} />}
            {!editing && isUntitled && (
              <span className="text-muted-foreground" title={translate("mediaBlock.addTitle")}>
                {url}
              </span>
            )}
          </div>
          <a href={url} {...page} tabIndex={-1} className="bookmark-host">
            {author ? `${author} · ${host}` : host}
          </a>
        </div>
        {url && (
          <span className="bookmark-tools">
            <OpenInBrowserButton url={url} />
          </span>
        )}
      </div>
    </div>
  )
}

const SiteIcon = ({ url }: { readonly url: string | undefined }) => {
  // Remembers that loading failed. The caller uses the address as the key, so a new address starts
  // with a fresh attempt.
  const [isMissing, setMissing] = useState(false)
  // This check must come before the image, since new URL throws when it is given no valid address.
  if (!url || isMissing) return <Link aria-hidden />
  return (
    <img
      src={`https://${new URL(url).host}/favicon.ico`}
      alt=""
      width={18}
      height={18}
      loading="lazy"
      referrerPolicy="no-referrer"
      draggable={false}
      onError={() => setMissing(true)}
    />
  )
}
