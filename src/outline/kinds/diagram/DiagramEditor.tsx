/*
 * Opens one drawing on the whole screen and saves it when the user is done. The overlay appears
 * while the store holds a target, and the editor then loads the drawing's session together with
 * the canvas. The canvas begins with the session's start scene and reports each change back to the
 * session, which keeps a draft when the page ends or the editor goes away. Finishing reads the
 * canvas a last time, passes the scene to the session, lets it save and then closes the editor.
 */
import {
  type ComponentType,
  type KeyboardEvent,
  type SyntheticEvent,
  useEffect,
  useRef,
  useState,
} from "react"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import {
  closeDiagramEditor,
  type DiagramTarget,
  diagramEditorTarget,
} from "#outline/state/diagramTarget.ts"
import { Button } from "#shared/controls/Button.tsx"
import { useClosingByBack } from "#shared/controls/closeByBack.ts"
import { SkeletonLines } from "#shared/controls/Placeholders.tsx"
import { isComposingKey, onKeyLayer } from "#shared/lib/keyLayers.ts"
import { isChunkLoadError } from "#shared/lib/missingModule.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"
import { showErrorToast } from "#shared/lib/toasts.ts"
import type { DrawingCanvas, DrawingHandle } from "./DrawingCanvas.tsx"
import { type DrawingSession, startDrawing } from "./drawingSession.ts"
import type { DiagramScene } from "./sceneAssets.ts"

/**
 * Taken from the component by a type import alone, so the canvas itself is loaded only by
 * `openDrawing`.
 */
type CanvasProps = typeof DrawingCanvas extends (props: infer Props) => unknown ? Props : never

interface OpenedDrawing {
  readonly session: DrawingSession
  readonly Canvas: ComponentType<CanvasProps>
}

/**
 * Loads both at the same time, and fails if either does. The caller tells the two cases apart by
 * the error: a chunk that didn't load, or else a missing file.
 */
const openDrawing = async (target: DiagramTarget): Promise<OpenedDrawing> => {
  const [session, { DrawingCanvas }] = await Promise.all([
    startDrawing(target),
    import("./DrawingCanvas.tsx"),
  ])
  return { session, Canvas: DrawingCanvas }
}

/**
 * Called early, once the session is there, and again when saving. The second import gets the
 * module that is already loaded, so "Done" needn't wait for the download.
 */
const loadPreviewSvg = () => import("./previewSvg.ts")

/**
 * The editor for a drawing, on the whole screen. It can only be left by "Done", which saves the
 * changes.
 */
export const DiagramEditor = ({ target }: { readonly target: DiagramTarget }) => {
  useLanguage()
  const title = useOutlineStore(({ objects }) => objects.get(target.objectId)?.title ?? "")
  const [opened, setOpened] = useState<OpenedDrawing | null>(null)
  const [failure, setFailure] = useState<MessageKey | null>(null)
  const [isSaving, setSaving] = useState(false)
  const canvas = useRef<DrawingHandle>(null)

  useEffect(() => {
    // Turns false when the target changes or the editor is removed, so that an answer that comes
    // too late sets no state.
    let isWanted = true
    openDrawing(target).then(
      drawing => isWanted && setOpened(drawing),
      error =>
        isWanted &&
        setFailure(isChunkLoadError(error) ? "diagram.notLoaded" : "diagram.missingFile"),
    )
    return () => {
      isWanted = false
    }
  }, [target])

  const session = opened?.session
  useEffect(() => {
    if (!session) return
    // A failure is ignored here because nothing needs the preview yet. Saving imports the module
    // again, and reports an error of its own.
    void loadPreviewSvg()
      .then(({ prepareTextPreviews }) => prepareTextPreviews())
      .catch(() => {})
    // Drops the result of `session.keep()`, which only `holdPage` needs: there a true value makes
    // the browser ask before leaving.
    const keep = () => void session.keep()
    const holdPage = (event: Event) => {
      // The browser asks whether to leave the page, and the draft is written meanwhile.
      if (session.keep()) event.preventDefault()
    }
    const endKeeping = atPageEnd("save", keep, keep)
    window.addEventListener("beforeunload", holdPage)
    return () => {
      endKeeping()
      window.removeEventListener("beforeunload", holdPage)
      // Writes the draft when the editor is removed without "Done". It also runs after a
      // successful `finish`, so `keep` has to cope with a session that has ended.
      keep()
    }
  }, [session])

  const finish = async () => {
    // Does nothing before the drawing has loaded or while a save is running, as the keyboard and
    // the Back button can call this even when the "Done" button is disabled.
    if (!session || isSaving) return
    setSaving(true)
    // The canvas adds a text to the drawing only when the text loses the focus.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
    // Must come after the blur, or a text still being typed would be missing. If the canvas has no
    // handle yet, the session gets no new scene.
    const drawn = canvas.current?.read()
    if (drawn) session.change(drawn)
    try {
      // The preview is passed as a function, so its module is awaited only when the session asks
      // for a picture.
      const end = await session.finish(async scene => (await loadPreviewSvg()).previewSvg(scene))
      // "gone" is an ordinary result and no error: the user is told, and the editor closes all the
      // same.
      if (end === "gone") showErrorToast(translate("diagram.blockGone"))
      closeDiagramEditor()
    } catch (error) {
      console.error("[drawing] save", error)
      showErrorToast(translate("diagram.saveFailed"))
      // Reset only after a failure, so that the user can try again with the editor still open.
      // After a success the canvas and the button stay disabled until the editor is gone.
      setSaving(false)
    }
  }
  // Going back saves just like "Done". Before a session exists there is nothing to save, so it
  // merely closes.
  useClosingByBack(() => (session ? void finish() : closeDiagramEditor()))
  // The key handler below is registered once. Without this ref it would keep the `finish` of the
  // first render, which has no session and would return at once.
  const latestFinish = useRef(finish)
  latestFinish.current = finish
  useEffect(
    () =>
      onKeyLayer("first", event => {
        if (event.key !== "Enter" || !(event.metaKey || event.ctrlKey)) return
        // The key is swallowed even when `finish` then does nothing, so that it doesn't add a line
        // to a text on the canvas.
        event.preventDefault()
        event.stopPropagation()
        void latestFinish.current()
      }),
    [],
  )

  const name = translate("diagram.name")
  return (
    <>
      <header className="flex min-h-12 shrink-0 items-center gap-3 border-border border-b py-2 pr-3 pl-4">
        <h2 className="min-w-0 flex-1 truncate font-medium text-sm">
          {title ? `${title} · ${name}` : name}
        </h2>
        {session && (
          <DraftNoticeBar session={session} show={scene => canvas.current?.show(scene)} />
        )}
        <Button
          look="primary"
          data-diagram-done=""
          disabled={!session || isSaving}
          onClick={() => void finish()}
        >
          {translate(isSaving ? "diagram.saving" : "diagram.done")}
        </Button>
      </header>
      {/* The canvas is disabled while saving, since later changes would be lost. */}
      <div data-diagram-canvas="" inert={isSaving} className="relative min-h-0 flex-1">
        {opened && (
          <opened.Canvas
            start={opened.session.start}
            name={title || name}
            handle={canvas}
            onChange={opened.session.change}
          />
        )}
        {!opened && (
          <div className="grid h-full place-content-center justify-items-center gap-3 p-6 text-center text-muted-foreground text-sm">
            {failure ? (
              <>
                <p role="alert">{translate(failure)}</p>
                <Button onClick={closeDiagramEditor}>{translate("diagram.close")}</Button>
              </>
            ) : (
              <SkeletonLines label={translate("diagram.loading")} className="w-60" />
            )}
          </div>
        )}
      </div>
    </>
  )
}

interface DraftNoticeBarProps {
  readonly session: DrawingSession
  readonly show: (scene: DiagramScene) => void
}

const DraftNoticeBar = ({ session, show }: DraftNoticeBarProps) => {
  // Read from the session only once. From then on the bar has its own state, and either choice
  // hides it for good.
  const [notice, setNotice] = useState(session.notice)
  if (!notice) return null
  const choose = (choice: "useDraft" | "discardDraft") => {
    // The session decides first and returns the scene to show. If it returns none, the canvas
    // stays as it is.
    const scene = session[choice]()
    if (scene) show(scene)
    setNotice(null)
  }
  // Only a draft of the kind "other" has to be chosen with "useDraft"; for the rest the bar offers
  // just to discard it.
  const isOther = notice.kind === "other"
  return (
    <div
      role="status"
      data-diagram-draft={notice.kind}
      className="flex min-w-0 items-center gap-2 text-compact text-muted-foreground"
    >
      <span className="truncate max-md:sr-only">
        {translate(isOther ? "diagram.draftOther" : "diagram.draftResumed")}
      </span>
      {isOther && (
        <Button size="sm" onClick={() => choose("useDraft")}>
          {translate("diagram.useDraft")}
        </Button>
      )}
      <Button size="sm" look="quiet" onClick={() => choose("discardDraft")}>
        {translate("diagram.discardDraft")}
      </Button>
    </div>
  )
}

/** Covers the page while a drawing is open. */
export const DiagramEditorOverlay = () => {
  const target = useStateStore(diagramEditorTarget, state => state.target)
  // The key joins all values of the target, so another block gets a new overlay. Otherwise the
  // former drawing would stay on the screen, with its session, while the next one loads.
  return target && <Overlay key={Object.values(target).join(" ")} target={target} />
}

/** Keys in the editor must not run commands of the page. */
const keepToSelf = (event: SyntheticEvent) => event.stopPropagation()

/** The canvas would end a text with the Escape that only takes back a word of an input method. */
const keepFromCanvas = (event: KeyboardEvent) => {
  // Runs in the capture phase, before the canvas sees the key. `keepToSelf` runs while bubbling
  // instead, so the canvas can handle other keys before they are stopped.
  if (isComposingKey(event.nativeEvent)) event.stopPropagation()
}

/**
 * A plain element and no dialog: a dialog would block presses on the menus that the canvas opens
 * outside of it.
 */
const Overlay = ({ target }: { readonly target: DiagramTarget }) => {
  const frame = useRef<HTMLDivElement>(null)
  // Moves the focus off the page, so that keys pass through the handlers here from the start. The
  // `tabIndex` of -1 is what lets a plain element take it.
  useEffect(() => frame.current?.focus(), [])
  return (
    <div
      ref={frame}
      role="dialog"
      aria-modal
      aria-label={translate("diagram.name")}
      data-diagram-editor=""
      tabIndex={-1}
      className="safe-area safe-foot fixed inset-0 z-60 flex flex-col bg-background outline-none"
      onKeyDownCapture={keepFromCanvas}
      onKeyDown={keepToSelf}
    >
      <DiagramEditor target={target} />
    </div>
  )
}
