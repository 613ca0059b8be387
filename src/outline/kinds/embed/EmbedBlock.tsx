/*
 * Chooses how a linked note appears inside another note, and draws the expanded form. A view
 * registered for the note's class comes first, then the expanded text if the block asks for it and
 * nesting allows it, and otherwise the card. The expanded form puts a nested pane under a head
 * with the title, chips and buttons. Its body is cut at a fixed height until it gets focus or the
 * user asks for all of it. The chosen display is kept in the block, while the cut is state of the
 * component and is lost when it unmounts.
 */
import { Minimize2, PanelRight } from "lucide-react"
import { useLayoutEffect, useRef, useState } from "react"
import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { treeKey } from "#model/blocks/block.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { translate } from "#model/i18n/translate.ts"
import {
  canExpandEmbed,
  embedDisplayOf,
  embeddedObjectId,
  embedPaneKey,
  isAmongLinks,
} from "#model/kinds/embedDisplay.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { linkedObject } from "#model/store/outlineState.ts"
import { dispatch } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { OfflineUncachedNotice } from "#outline/pane/OfflineMarks.tsx"
import { embedRendererFor } from "#outline/state/blockRegistries.ts"
import { NestedPane } from "#outline/state/nestedPanePort.ts"
import { useOutlineContext } from "#outline/state/outlineContext.ts"
import { Button } from "#shared/controls/Button.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { EmptyState, SkeletonLines } from "#shared/controls/Placeholders.tsx"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import type { RowContext } from "../rowKind.ts"
import { EmbedChips, ObjectEmbedCard } from "./ObjectEmbedCard.tsx"

/**
 * Another note inside this one. Some classes have a view of their own; other notes show as a card
 * or with their text.
 */
export const EmbedBlock = ({ id: blockId, block, pane }: RowContext) => {
  const host = useOutlineContext()
  const id = embeddedObjectId(block.content)
  const object = useOutlineStore(state => (id ? linkedObject(state, id) : undefined))
  // A note in the trash counts as not live. It gets neither a class view nor the expanded form,
  // but the card still receives the object and can show its title.
  const live = object && isLive(object) ? object : null
  // Among the links to a database, it would show the page's own table again.
  const Renderer = live && !isAmongLinks(pane) && embedRendererFor(live.objectClassId)
  if (Renderer) {
    const { viewId, rows } = block.props ?? {}
    // The key remounts the view when the block links to another note, so state of the former note
    // isn't carried over.
    return <Renderer key={live.id} object={live} blockId={blockId} viewId={viewId} rows={rows} />
  }
  const display = embedDisplayOf(block.props)
  // The check for null also tells the type checker that the object exists in the expanded branch.
  // When expanding isn't allowed, the block keeps its stored display and just draws the card, so
  // it expands again once that is possible.
  const isExpandable = live !== null && canExpandEmbed(pane, host.objectId, id)
  if (isExpandable && display === "expanded")
    return <ObjectEmbedExpanded object={live} blockId={blockId} />
  return (
    <ObjectEmbedCard
      id={id}
      object={object}
      blockId={blockId}
      display={display}
      isExpandable={isExpandable}
    />
  )
}

/** In pixels. Longer notes are cut off until the user wants to see all of them. */
const EMBED_EXPANDED_MAX_PX = 400

interface ObjectEmbedExpandedProps {
  readonly object: ObjectRecord
  readonly blockId: string
}

/** The embedded note with its text, which can be edited there. */
const ObjectEmbedExpanded = ({ object, blockId }: ObjectEmbedExpandedProps) => {
  const { pane } = useOutlineContext()
  const { id, title, objectClassId } = object
  // Focus inside the body sets this too, so that the text being edited isn't cut off. Leaving the
  // body doesn't cut it again; the button does.
  const [isWhole, setWhole] = useState(false)
  const [isLong, setLong] = useState(false)
  const content = useRef<HTMLDivElement>(null)
  // Measuring in a layout effect happens before the browser paints, so a long note doesn't first
  // appear without its button. The observer then follows later changes, such as text that loads or
  // is edited.
  useLayoutEffect(() => {
    const element = content.current!
    // This measures the inner element, which the height limit of the body around it doesn't
    // shrink. A note of 900 pixels still measures 900 while 400 are visible, so the button stays.
    // A note of exactly 400 pixels is not long.
    const measure = () => setLong(element.offsetHeight > EMBED_EXPANDED_MAX_PX)
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  // The selector returns a word instead of the tree, so its result stays the same while the user
  // edits a note that already has blocks. A missing tree means that the text hasn't loaded, which
  // differs from a loaded tree without top-level blocks.
  const state = useOutlineStore(({ trees }) => {
    const tree = trees.get(treeKey(id, "notes"))
    if (!tree) return "loading"
    return childrenOf(tree, null).length ? "written" : "empty"
  })
  return (
    <div data-embed-object={id} data-embed-expanded="" className="embed-frame">
      <div className="embed-head">
        <ObjectLink objectId={id} className="embed-title" draggable={false}>
          <ObjectIcon object={object} className={classIconColor(objectClassId)} />
          <span className="truncate">{title}</span>
        </ObjectLink>
        <EmbedChips object={object} />
        <span className="embed-buttons">
          <IconButton
            size="sm"
            label={translate("embed.toCard")}
            onClick={() =>
              dispatch({ type: "setEmbedDisplay", id: blockId, display: "card" }, undefined, pane)
            }
          >
            <Minimize2 aria-hidden />
          </IconButton>
          <IconButton
            size="sm"
            label={translate("notesDb.openRight")}
            onClick={() => openInPanel(id)}
          >
            <PanelRight aria-hidden />
          </IconButton>
        </span>
      </div>
      <div
        role="group"
        aria-label={title}
        className="embed-body"
        data-widget=""
        data-cut={isLong && !isWhole ? "" : undefined}
        style={{ maxHeight: isWhole ? undefined : EMBED_EXPANDED_MAX_PX }}
        onFocus={() => setWhole(true)}
      >
        <div ref={content}>
          <OfflineUncachedNotice objectId={id} className="px-4" />
          <NestedPane pane={embedPaneKey(pane, blockId)} objectId={id} nested />
          {state === "loading" && (
            <SkeletonLines label={translate("cloud.loadingBody")} className="px-4 py-1" />
          )}
          {state === "empty" && (
            <EmptyState className="px-4 py-0">{translate("embed.emptyBody")}</EmptyState>
          )}
        </div>
      </div>
      {isLong && (
        <Button look="quiet" size="sm" className="ms-2" onClick={() => setWhole(!isWhole)}>
          {translate(isWhole ? "embed.showLess" : "embed.showAll")}
        </Button>
      )}
    </div>
  )
}
