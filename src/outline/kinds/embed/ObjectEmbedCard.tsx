/*
 * Draws an embedded note as a card: a cover or small picture, the title, some lines of text and
 * the chips. It also handles a block that links to nothing, a note that isn't found and a note in
 * the trash, which have fewer parts and no buttons. Articles take their text from their own
 * properties, while other notes can show a preview of their content. The link around the content
 * and the buttons over it are siblings, so pressing a button doesn't follow the link.
 */
import { ExternalLink, PanelRight } from "lucide-react"
import { useState } from "react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { translate } from "#model/i18n/translate.ts"
import { type EmbedDisplay, embedCardColumns } from "#model/kinds/embedDisplay.ts"
import {
  articleSeed,
  bannerDark,
  bannerLight,
  type ObjectVisual,
  objectVisual,
  parseArticleUrl,
} from "#model/links/articles.ts"
import { readCover } from "#model/links/iconsAndCovers.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import {
  articleIntroProperty,
  articleIssueProperty,
  articleLinkProperty,
} from "#model/objects/builtinProperties.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { openInBrowser } from "#shared/lib/platform.ts"
import { textOf } from "#shared/lib/textOf.ts"
import {
  GalleryCover,
  schemeBackground,
  schemeBackgroundClass,
} from "#shared/objectDisplay/GalleryCover.tsx"
import { CardChips } from "#shared/objectDisplay/LinkedObjects.tsx"
import { useNotePreview } from "#shared/objectDisplay/notePreview.ts"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import { EmbedOptionsMenu } from "./EmbedOptionsMenu.tsx"

/** The labels and tags of an embedded note. */
export const EmbedChips = ({ object }: { readonly object: ObjectRecord }) => {
  // Reading the whole map redraws the chips when a tag is renamed or put in the trash.
  const objects = useOutlineStore(state => state.objects)
  return (
    <CardChips
      object={object}
      columns={embedCardColumns(object.objectClassId)}
      titleOf={id => objects.get(id)?.title ?? id}
      liveTag={id => {
        const tag = objects.get(id)
        return tag !== undefined && isLive(tag)
      }}
    />
  )
}

/**
 * Missing and blank properties both end as an empty string, so callers can test the result for
 * truth to decide whether to draw a line.
 */
const textProperty = ({ properties }: ObjectRecord, name: string): string =>
  textOf(properties[name]).trim()

/**
 * Put before an issue unless the text already starts with it: "12" becomes "📰 12", while "📰 12"
 * stays as it is.
 */
const issueMark = "📰"

const ArticleThumb = ({
  visual,
  seed,
}: {
  readonly visual: ObjectVisual
  readonly seed: string
}) => {
  // Holds the address that failed instead of a yes or no. If "a.png" fails, it is hidden and the
  // coloured background remains. When the visual changes to "b.png", the two differ and the new
  // picture is tried without any reset.
  const [failedSrc, setFailedSrc] = useState("")
  const isBanner = visual.kind === "banner"
  return (
    <div
      aria-hidden
      data-zevrin-thumb={visual.kind}
      className={classNames("embed-thumb", isBanner && schemeBackgroundClass)}
      style={isBanner ? schemeBackground(bannerLight(seed), bannerDark(seed)) : undefined}
    >
      {visual.kind === "cover" && <GalleryCover cover={visual.cover} />}
      {visual.kind === "icon" && visual.icon}
      {isBanner && failedSrc !== visual.src && (
        <img
          src={visual.src}
          alt=""
          loading="lazy"
          draggable={false}
          onError={() => setFailedSrc(visual.src)}
        />
      )}
    </div>
  )
}

interface ObjectEmbedCardProps {
  /** Undefined when the block links to nothing. */
  readonly id: string | undefined
  /**
   * Undefined also when the block has an id but no such note is found. The card then still links
   * to the id and shows a text in place of the title.
   */
  readonly object: ObjectRecord | undefined
  readonly blockId: string
  readonly display: EmbedDisplay
  readonly isExpandable: boolean
}

/** The whole card is a link to the note; its buttons lie over it. */
export const ObjectEmbedCard = ({
  id,
  object,
  blockId,
  display,
  isExpandable,
}: ObjectEmbedCardProps) => {
  const live = object && isLive(object) ? object : null
  const isArticle = object?.objectClassId === classIds.article
  const visual = object ? objectVisual(object) : null
  // Articles get no wide cover here; their picture comes from the visual beside the text.
  const cover = object && !isArticle ? readCover(object) : undefined
  // Null for notes in the trash, for other classes and for links that can't be parsed. The button
  // that opens the browser is then left out.
  const article =
    live && isArticle ? parseArticleUrl(textProperty(live, articleLinkProperty.id), true) : null
  // Hooks must run on every render, so a missing note passes placeholders, and the last argument
  // turns the preview off. It is also off for articles and for notes in the trash.
  const preview = useNotePreview(id ?? "", object?.lastUpdated ?? 0, live !== null && !isArticle)
  const description = object ? textProperty(object, "description") : ""
  // The intro stands in for a missing description, so an article shows one or the other but not
  // both.
  const intro =
    object && isArticle && !description ? textProperty(object, articleIntroProperty.id) : ""
  const issue = object && isArticle ? textProperty(object, articleIssueProperty.id) : ""
  const classId = object?.objectClassId ?? ""
  const iconClass = object ? classIconColor(classId) : "text-muted-foreground"

  // If the visual is already the note's icon, the title line shows the icon of the class instead,
  // so the same icon doesn't appear twice.
  const text = (
    <div className="embed-text">
      <p className="embed-title">
        {visual?.kind === "icon" ? (
          <ClassIcon classId={classId} className={iconClass} />
        ) : (
          <ObjectIcon object={object} className={iconClass} />
        )}
        <span className={classNames("truncate", !object && "text-muted-foreground")}>
          {object?.title ?? translate("mediaBlock.objectNotFound")}
          {object && !live && (
            <span className="text-muted-foreground"> {translate("mediaBlock.inTrash")}</span>
          )}
        </span>
      </p>
      {description && <p className="embed-line truncate">{description}</p>}
      {intro && <p className="embed-line line-clamp-2">{intro}</p>}
      {preview && preview.length > 0 && (
        <div data-card-preview="" className="embed-line">
          {preview.map(({ kind, text: line }, index) => (
            <p
              key={index}
              className={classNames("truncate", /^h\d$/.test(kind ?? "") && "font-medium")}
            >
              {line}
            </p>
          ))}
        </div>
      )}
      {object && (
        <div className="embed-chips">
          {issue && (
            <span data-zevrin-issue="" className="embed-issue">
              {issue.startsWith(issueMark) ? issue : `${issueMark} ${issue}`}
            </span>
          )}
          <EmbedChips object={object} />
        </div>
      )}
    </div>
  )
  // Shared by both frames below, so a card without a link has the same content as one with a link.
  const parts = (
    <>
      {cover && <GalleryCover cover={cover} />}
      {visual && object && <ArticleThumb visual={visual} seed={articleSeed(object)} />}
      {text}
    </>
  )
  const linkClass = classNames("embed-link", visual && "embed-beside")
  // Without an id there is nothing to open, so a plain element replaces the link. The buttons need
  // a live note, which is why a note in the trash can be followed but not expanded from here.
  return (
    <div data-embed-object={id ?? ""} data-covered={cover ? "" : undefined} className="embed-frame">
      {id ? (
        <ObjectLink objectId={id} className={linkClass} draggable={false}>
          {parts}
        </ObjectLink>
      ) : (
        <div className={linkClass}>{parts}</div>
      )}
      {live && (
        <div className="embed-tools">
          {article && (
            <IconButton
              size="sm"
              label={translate("zevrin.openInZevrin")}
              onClick={() => openInBrowser(article.url)}
            >
              <ExternalLink aria-hidden />
            </IconButton>
          )}
          <IconButton
            size="sm"
            label={translate("notesDb.openRight")}
            onClick={() => openInPanel(live.id)}
          >
            <PanelRight aria-hidden />
          </IconButton>
          <EmbedOptionsMenu blockId={blockId} display={display} isExpandable={isExpandable} />
        </div>
      )}
    </div>
  )
}
