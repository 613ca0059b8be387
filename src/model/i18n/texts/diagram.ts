/*
 * Holds the wording for diagrams inside notes, in the order a user meets them: the empty block and
 * its preview, the actions on a finished drawing, then the editor with saving and drafts. Blank
 * lines separate these groups.
 */
import type { TextTable } from "../textRow.ts"

/**
 * Two rows sound alike but differ in cause: missingFile means that the drawing itself is not on
 * the device, notLoaded that the tools for editing it are not. The row blockGone promises that
 * unsaved changes stay on the device, so the draft must not be dropped when its block disappears.
 * A draft made from the same version is announced by draftResumed, while draftOther concerns one
 * based on another version, with useDraft and discardDraft as the choices. A format of PNG turns
 * download into "Download PNG".
 */
export const diagramTexts = {
  "diagram.name": ["图示", "圖示", "Diagram"],
  "diagram.slash": ["图示", "圖示", "Diagram"],

  "diagram.startDrawing": ["开始画图", "開始畫圖", "Start drawing"],
  "diagram.generatingPreview": ["正在生成预览…", "正在產生預覽…", "Making the preview…"],
  "diagram.previewFailed": [
    "无法生成预览，点按可打开图示",
    "無法產生預覽，點按可開啟圖示",
    "The preview couldn’t be made. Press to open the diagram",
  ],
  "diagram.missingFile": [
    "这台设备上还没有这张图示，暂时也无法下载",
    "這台裝置上還沒有這張圖示，暫時也無法下載",
    "The diagram isn’t on this device, and can’t be downloaded right now",
  ],

  "diagram.edit": ["编辑图示", "編輯圖示", "Edit diagram"],
  "diagram.copyImage": ["复制为图片", "複製為圖片", "Copy as image"],
  "diagram.copied": ["已复制图片", "已複製圖片", "Image copied"],
  "diagram.download": ["下载 {{format}}", "下載 {{format}}", "Download {{format}}"],
  "diagram.exportFailed": [
    "无法导出这张图示",
    "無法匯出這張圖示",
    "The diagram couldn’t be exported",
  ],

  "diagram.loading": ["正在打开图示…", "正在開啟圖示…", "Opening the diagram…"],
  "diagram.notLoaded": [
    "绘图工具还没有下载到这台设备，请联网后再试",
    "繪圖工具還沒有下載到這台裝置，請連線後再試",
    "The drawing tools aren’t on this device yet. Try again with a connection",
  ],
  "diagram.close": ["关闭", "關閉", "Close"],
  "diagram.done": ["完成", "完成", "Done"],
  "diagram.saving": ["正在保存…", "正在儲存…", "Saving…"],
  "diagram.saveFailed": [
    "图示没有保存成功，请再试一次",
    "圖示沒有儲存成功，請再試一次",
    "The diagram couldn’t be saved. Please try again",
  ],
  "diagram.blockGone": [
    "这张图示所在的内容已被删除，未保存的修改已留在这台设备上",
    "這張圖示所在的內容已被刪除，未儲存的修改已留在這台裝置上",
    "The diagram has been deleted from the note. Unsaved changes stay on this device",
  ],
  "diagram.draftResumed": [
    "已恢复上次未保存的修改",
    "已恢復上次未儲存的修改",
    "Unsaved changes were restored",
  ],
  "diagram.draftOther": [
    "另有一份基于其他版本的草稿",
    "另有一份基於其他版本的草稿",
    "There is an unsaved draft of another version",
  ],
  "diagram.useDraft": ["使用草稿", "使用草稿", "Use draft"],
  "diagram.discardDraft": ["放弃草稿", "捨棄草稿", "Discard draft"],
} as const satisfies TextTable
