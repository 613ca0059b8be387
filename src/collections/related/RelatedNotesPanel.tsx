/** Notes whose meaning is close to that of the note in view. */
import { Link2 } from "lucide-react"
import { useEffect, useEffectEvent } from "react"
import { classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { openObjectFromEventClosingPanel } from "#core/navigation/links/linkClicks.tsx"
import { closePanelOnPhoneWeb } from "#core/navigation/tabs/panel.ts"
import { loadBody } from "#data/bodies/bodyLoading.ts"
import { insertWikiLinkAtCaret } from "#editor/menus/linkInsertion.ts"
import { activeEditor } from "#editor/surface/sharedEditor.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { basePaneKey } from "#model/store/outlineState.ts"
import { dispatch, outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { SkeletonLines } from "#shared/controls/Placeholders.tsx"
import { ObjectIcon } from "#shared/objectDisplay/ObjectIcon.tsx"
import {
  type RelatedItem,
  type RelatedProblem,
  relatedPanelStore,
  requestWhereMissing,
  wasTooShort,
} from "./relatedRequests.ts"

/**
 * Tries the caret and reports whether that worked. The insertion stands last in the chain, so
 * nothing is written unless someone is editing, the pane shows the host note and the editor has
 * the focus.
 */
const insertAtCaret = (hostId: string, targetId: string): boolean => {
  const { editing, panes } = outlineStore.getState()
  const pane = editing?.pane ?? "main"
  // The caret may be in a pane that shows another note, and a link written there would land in the
  // wrong one. Both the kind of pane and its object are therefore compared.
  const isHost = basePaneKey(pane) === "main" && panes.get(pane)?.objectId === hostId
  return Boolean(
    editing &&
      isHost &&
      activeEditor?.view.hasFocus() &&
      insertWikiLinkAtCaret(activeEditor.view, targetId),
  )
}

/**
 * Inserts a link at the caret, or as the last line of the note. Resolves to
 * whether the link was inserted.
 */
const insertRelatedLink = async (hostId: string, targetId: string): Promise<boolean> => {
  if (insertAtCaret(hostId, targetId)) return true
  // The body has to be there before a line can be added after its last one. If loading fails, the
  // rejection passes through to the row's button, which shows it as a toast.
  await loadBody(hostId)
  const blocks = [{ content: [{ type: "wikiLink" as const, attrs: { id: targetId } }] }]
  // The host is named explicitly, because on this path the caret may be elsewhere or absent. If
  // nothing changed, no event is sent and the caller gets false.
  const { changed } = dispatch({ type: "importBlocks", blocks }, undefined, { objectId: hostId })
  if (changed) emitEvent("link.created", { objectId: hostId, targetId, createdTarget: false })
  return changed
}

const problems: Readonly<Record<RelatedProblem, MessageKey>> = {
  busy: "related.busy",
  offline: "related.offline",
  failed: "related.failed",
}

/** Messages that are shown above an older list, when a new one couldn't be loaded. */
const staleProblems: Readonly<Record<RelatedProblem, MessageKey>> = {
  busy: "related.busyStale",
  offline: "related.offlineStale",
  failed: "related.failedStale",
}

/**
 * A class that isn't listed yields undefined, which means that related notes can be asked for.
 */
const unrelatedClasses: Readonly<Record<string, MessageKey>> = {
  [classIds.dailyNote]: "related.naJournal",
  [classIds.period]: "related.naJournal",
  [classIds.tag]: "related.naTag",
  [classIds.task]: "related.naTask",
  [classIds.database]: "related.naQuery",
  [classIds.template]: "related.naTemplate",
}

/** The server's answer may not know yet that the note was trashed or restored. */
const whyNone = (note: ObjectRecord | undefined): MessageKey | undefined =>
  note && (isLive(note) ? unrelatedClasses[note.objectClassId] : "related.naTrash")

interface RelatedRowProps {
  readonly item: RelatedItem
  readonly note: ObjectRecord
  /** The note that gets the links. Null if no link can be written there. */
  readonly hostId: string | null
}

const RelatedRow = ({ item, note, hostId }: RelatedRowProps) => {
  // The panel closes only after a link was really inserted. On false or on an error it stays open,
  // so the user can try again.
  const insert = async () => {
    if (hostId && (await insertRelatedLink(hostId, note.id))) closePanelOnPhoneWeb()
  }
  // A middle press arrives as `auxclick` and not as `click`, so it has its own handler, and
  // preventing its mouse down stops the browser's autoscroll. The link button is a sibling of the
  // row's button, not a child, so pressing it doesn't also open the note.
  return (
    <li className="group relative">
      <button
        type="button"
        data-related-item=""
        onMouseDown={event => event.button === 1 && event.preventDefault()}
        onClick={event => openObjectFromEventClosingPanel(note.id, event)}
        onAuxClick={event => event.button === 1 && openObjectFromEventClosingPanel(note.id, event)}
        className="grid w-full gap-1 rounded-lg px-3 py-2.5 pe-11 text-start transition-colors hover:bg-accent"
      >
        <span className="flex min-w-0 items-center gap-2 font-medium">
          <ObjectIcon object={note} className={`flex-none ${classIconColor(note.objectClassId)}`} />
          <span className="truncate">{note.title}</span>
        </span>
        {item.preview && (
          <span className="line-clamp-2 text-compact text-muted-foreground">{item.preview}</span>
        )}
      </button>
      {hostId && (
        <IconButton
          label={translate("related.insertLinkHint")}
          className="absolute end-1.5 top-1.5"
          onClick={() => void insert().catch(toastFailure)}
        >
          <Link2 aria-hidden />
        </IconButton>
      )}
    </li>
  )
}

/** After this pause the server has probably received what was written. */
const writingPauseMs = 3000

export const RelatedNotesPanel = ({ objectId }: { readonly objectId: string }) => {
  useLanguage()
  // The store is shared and isn't tied to this note, so `shown` may still belong to the one viewed
  // before.
  const { shown, loading } = useStateStore(relatedPanelStore, state => state)
  const objects = useOutlineStore(state => state.objects)
  const note = objects.get(objectId)
  // A note that isn't in the store gives no reason either, so the panel still asks, with 0 as its
  // time of change.
  const reason = whyNone(note)
  const lastUpdated = note?.lastUpdated ?? 0
  // An effect event reads the newest values when it runs without being a dependency. If
  // `lastUpdated` were one, each edit of the note would start a request.
  const ask = useEffectEvent(() => requestWhereMissing(objectId, lastUpdated))
  // Runs for another note, and also when the reason goes away, for example once a trashed note is
  // restored.
  useEffect(() => {
    if (!reason) ask()
  }, [objectId, reason])
  // Stays 0 unless the last answer found the note too short, so edits of other notes don't start
  // the timer below.
  const writtenSince = wasTooShort(shown, objectId) ? lastUpdated : 0
  useEffect(() => {
    if (!writtenSince) return
    // Each further edit changes `writtenSince` and clears the timer. With edits at 0, 1 and 2
    // seconds, the panel asks once, at 5 seconds.
    const timer = setTimeout(ask, writingPauseMs)
    return () => clearTimeout(timer)
  }, [writtenSince])

  const message = (key: MessageKey) => (
    <p className="px-4 py-3 text-muted-foreground">{translate(key)}</p>
  )
  // Drops what belongs to another note, so its list is never shown under this one.
  const own = shown?.objectId === objectId ? shown : null
  const body = () => {
    // Comes before the answer, because the local class and trash state can be newer than what the
    // server knew.
    if (reason) return message(reason)
    // The skeleton appears only while there is nothing to show. A list that is already there stays
    // visible during a new request.
    if (!own || (!own.answer && loading)) {
      return <SkeletonLines label={translate("related.loading")} className="px-4 py-3" />
    }
    if (!own.answer) return message(problems[own.problem ?? "failed"])
    const { status, items } = own.answer
    if (status === "pending") return message("related.pending")
    if (status === "too_short") return message("related.tooShort")
    if (status === "not_applicable") return message("related.naOther")
    // Items are matched with the local objects. Notes that are unknown here, in the trash or
    // identical to the viewed one drop out, so the list can end up empty although the server sent
    // items.
    const rows = items.flatMap(item => {
      const other = objects.get(item.objectId)
      return other && other.id !== objectId && isLive(other) ? [{ item, other }] : []
    })
    if (!rows.length) return message("related.empty")
    // If the viewed note isn't in the store, the rows can still be opened but have no link button.
    return (
      <ul className="grid grid-cols-1 gap-px p-1.5">
        {rows.map(({ item, other }) => (
          <RelatedRow
            key={other.id}
            item={item}
            note={other}
            hostId={note && isLive(note) ? objectId : null}
          />
        ))}
      </ul>
    )
  }
  // The line about an older list needs both an answer and a problem. Without an answer, the body
  // shows the problem itself, and it would otherwise appear twice.
  return (
    <div data-related-notes="" className="min-h-0 flex-1 overflow-y-auto text-sm">
      {!reason && own?.answer && own.problem && (
        <p role="status" className="px-4 pt-3 text-compact text-muted-foreground">
          {translate(staleProblems[own.problem])}
        </p>
      )}
      {body()}
    </div>
  )
}
