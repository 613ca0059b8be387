/*
 * Puts together the page of one object around its outline: a header or zoom bar on top, the body,
 * and slots whose content depends on the class, the day and the zoom. The object is read from the
 * store by id, and the slots get the same context, so they agree on what is shown. While the body
 * loads, the parts that depend on its text or would be moved by it wait.
 */
import { dailyNoteDay } from "#core/navigation/notes/journalDays.ts"
import { loadingMarks } from "#data/bodies/bodyLoading.ts"
import { ComingLine } from "#editor/nextWord/ComingLine.tsx"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { OutlineView } from "#outline/pane/OutlinePane.tsx"
import { OutlineTail } from "#outline/pane/OutlineTail.tsx"
import { ZoomBar } from "#outline/pane/ZoomBar.tsx"
import { ObjectHeader } from "../header/ObjectHeader.tsx"
import { PartDrawer } from "../parts/PartDrawer.tsx"
import { DayCards, renderPageSlots } from "./PageSlots.tsx"
import { useCaretOfPage } from "./pageCaret.ts"

interface ObjectPageProps {
  /** A pane that shows the object already. */
  readonly pane: string
  readonly objectId: string
  /** The block that the page is zoomed into. */
  readonly zoom: string | null
}

/** The page of an object of any class. It updates itself when the object changes. */
export const ObjectPage = ({ pane, objectId, zoom }: ObjectPageProps) => {
  // Undefined if the store has no such object, and the slots then get a context without a class.
  const classId = useOutlineStore(({ objects }) => objects.get(objectId)?.objectClassId)
  const day = useOutlineStore(({ objects }) => dailyNoteDay(objects.get(objectId))) ?? undefined
  const context = { classId, day, zoom: zoom !== null, readonly: false }
  const isLoading = useStateStore(loadingMarks, ({ ids }) => ids.has(objectId))
  // Only the main pane takes the caret, and only once the text is there to put it in. Otherwise
  // null is passed, since a hook has to be called on each render.
  useCaretOfPage(pane === "main" && !isLoading ? objectId : null)
  const navigation = renderPageSlots("navigation", context, {
    objectId,
    main: pane === "main",
    day,
  })
  // The drawers belong to the whole note, so a zoomed page has none. The key contains the object's
  // id: when the pane moves to another note, React mounts a new drawer and doesn't carry over the
  // state of the old one.
  const drawer = (part: "agency" | "reference") =>
    zoom === null && (
      <PartDrawer key={`${part}:${objectId}`} host={pane} objectId={objectId} part={part} />
    )
  return (
    <>
      {zoom === null ? (
        <ObjectHeader pane={pane} objectId={objectId} navigation={navigation} />
      ) : (
        <>
          {navigation}
          <ZoomBar pane={pane} objectId={objectId} zoomId={zoom} />
        </>
      )}
      {renderPageSlots("aboveBody", context, { pane, objectId })}
      <DayCards context={context} date={day ?? ""} />
      {drawer("agency")}
      <OutlineView pane={pane} />
      <OutlineTail>{!isLoading && <ComingLine pane={pane} page={objectId} />}</OutlineTail>
      {renderPageSlots("belowBody", context, { pane, objectId })}
      {drawer("reference")}
      {/* The text would push it down when it comes. */}
      {!isLoading && renderPageSlots("bottom", context, { pane, objectId, day })}
    </>
  )
}
