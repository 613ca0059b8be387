/** The drawing canvas. Its package is large, so this module is only loaded when it is needed. */
import "./drawingFonts.ts"
import { CaptureUpdateAction, Excalidraw, MainMenu } from "@excalidraw/excalidraw"
import "@excalidraw/excalidraw/index.css"
import type { BinaryFileData, ExcalidrawImperativeAPI } from "@excalidraw/excalidraw/types"
import { type RefObject, useImperativeHandle, useRef } from "react"
import { useIsDark } from "#core/navigation/theme/themeStore.ts"
import { sha256Hex } from "#data/assets/assetFiles.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import type { SceneElement } from "#model/kinds/diagramScene.ts"
import { restoreScene } from "./previewSvg.ts"
import { type DiagramScene, defaultBackground } from "./sceneAssets.ts"
import "./drawingCanvas.css"

const { SaveAsImage, ChangeCanvasBackground, ClearCanvas, Help } = MainMenu.DefaultItems

/**
 * How the owner of the canvas reaches it from outside: React fills `handle` while the canvas is
 * mounted.
 */
export interface DrawingHandle {
  /** Null until the canvas has loaded its first scene. */
  readonly read: () => DiagramScene | null
  /**
   * Replaces elements and background; files are added to those the canvas already has.
   */
  readonly show: (scene: DiagramScene) => void
}

interface DrawingCanvasProps {
  readonly start: DiagramScene
  readonly name: string
  readonly handle: RefObject<DrawingHandle | null>
  readonly onChange: (scene: DiagramScene) => void
}

/**
 * Changes the type alone: nothing is copied or checked at run time.
 */
const filesOf = ({ files }: DiagramScene) => files as unknown as Record<string, BinaryFileData>

/**
 * The result carries no `unread` files; a drawing session adds those itself when it takes the
 * scene.
 */
const sceneFrom = (
  elements: readonly unknown[],
  background: string,
  files: unknown,
): DiagramScene => ({
  elements: elements as readonly SceneElement[],
  background,
  files: files as DiagramScene["files"],
})

/** Labels the canvas's menu button, which the package leaves without a text. */
const nameMenu = (): void =>
  document.querySelector(".main-menu-trigger")?.setAttribute("aria-label", translate("topBar.more"))

export const DrawingCanvas = ({ start, name, handle, onChange }: DrawingCanvasProps) => {
  const language = useLanguage()
  const isDark = useIsDark()
  // Refs rather than state: setting them doesn't render the canvas again, and the handle's methods
  // read the current values whenever they are called.
  const canvas = useRef<ExcalidrawImperativeAPI | null>(null)
  const isReady = useRef(false)
  useImperativeHandle(handle, () => ({
    read: () => {
      const api = canvas.current
      // Before the first onChange the canvas may still be empty although its API exists. Returning
      // that scene would look like a drawing whose elements were all erased.
      if (!api || !isReady.current) return null
      const { viewBackgroundColor } = api.getAppState()
      return sceneFrom(api.getSceneElements(), viewBackgroundColor, api.getFiles())
    },
    // The immediate capture makes the new scene a step that the user can undo in the canvas.
    show: scene => {
      // Files come before the elements, so that pictures are known when elements refer to them.
      // Until the canvas has handed over its API, both calls do nothing.
      canvas.current?.addFiles(Object.values(filesOf(scene)))
      canvas.current?.updateScene({
        elements: restoreScene(scene.elements),
        appState: { viewBackgroundColor: scene.background ?? defaultBackground },
        captureUpdate: CaptureUpdateAction.IMMEDIATELY,
      })
    },
  }))
  // `start` counts when the canvas mounts; a later scene must go through `show`.
  return (
    <Excalidraw
      initialData={() => ({
        elements: restoreScene(start.elements),
        files: filesOf(start),
        appState: { viewBackgroundColor: start.background ?? defaultBackground },
        scrollToContent: true,
      })}
      langCode={language}
      theme={isDark ? "dark" : "light"}
      name={name}
      autoFocus
      aiEnabled={false}
      // Forbids frames of other sites, which a drawing from elsewhere may contain.
      validateEmbeddable={false}
      generateIdForFile={sha256Hex}
      excalidrawAPI={api => {
        canvas.current = api
      }}
      onChange={(elements, { viewBackgroundColor }, files) => {
        // The first change is taken as the sign that the scene has loaded. Later changes skip the
        // search for the menu button.
        if (!isReady.current) nameMenu()
        isReady.current = true
        onChange(sceneFrom(elements, viewBackgroundColor, files))
      }}
      UIOptions={{
        canvasActions: {
          saveAsImage: true,
          changeViewBackgroundColor: true,
          clearCanvas: true,
          loadScene: false,
          saveToActiveFile: false,
          export: false,
          toggleTheme: false,
        },
      }}
    >
      <MainMenu>
        <SaveAsImage />
        <ChangeCanvasBackground />
        <ClearCanvas />
        <Help />
      </MainMenu>
    </Excalidraw>
  )
}
