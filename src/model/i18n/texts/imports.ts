/*
 * Carries the wording of a note import from start to end: choosing a source, packing and
 * uploading, the report to confirm, progress, and the result or the reason for a failure. Rows run
 * Simplified Chinese, Traditional Chinese, English, with an object of `one` and `other` where the
 * English needs a plural. The report is pieced together from short rows, so their wording has to
 * work side by side. Several texts promise that nothing is written before the user agrees and that
 * continuing or repeating an import creates no duplicates, so they depend on the importer keeping
 * to that.
 */
import type { TextTable } from "../languages.ts"

/**
 * Slots are matched by name, not by place: with v0 "Garden", v1 12, v2 3 and v3 "4 MB", the
 * English `folderFound` reads “Garden”, 4 MB. Notes: 12, images: 3, while the Chinese puts the
 * size last. Some `other` forms use `{{formattedCount}}` beside the `{{count}}` of the Chinese
 * strings, so callers of those rows must have both filled. `reportNotes` takes a finished phrase:
 * count 1 and v0 "12 lines" give "1 note with 12 lines". Most size limits arrive through slots,
 * but 1 GB is written into `errorTooLarge` and `errorPicturesTooLarge` and must be edited there in
 * each language.
 */
export const importsTexts = {
  "imports.title": ["导入笔记", "匯入筆記", "Import notes"],
  "imports.hint": [
    "把在别处写下的笔记带过来。导入前会先告诉你有哪些内容，你确认后才会写入。",
    "把在別處寫下的筆記帶過來。匯入前會先告訴你有哪些內容，你確認後才會寫入。",
    "Bring what you have written elsewhere. You see what a package holds first, and nothing is added until you agree.",
  ],
  "imports.sourcePlenkOs": ["morvi-os 导出包", "morvi-os 匯出包", "morvi-os export"],
  "imports.sourcePlenkOsHint": [
    "从 morvi-os 导出的 ZIP 文件",
    "從 morvi-os 匯出的 ZIP 檔案",
    "The ZIP file of a library export",
  ],
  "imports.sourceQwd": ["Tamblesorin", "Tamblesorin", "Tamblesorin"],
  "imports.sourceQwdHint": ["导出的 JSON 文件", "匯出的 JSON 檔案", "The exported JSON file"],
  "imports.sourceLogseq": ["Logseq", "Logseq", "Logseq"],
  "imports.sourceLogseqHint": [
    "选择图谱所在的文件夹。只导入笔记和图片，不含 PDF 等其他文件",
    "選擇圖譜所在的資料夾。只匯入筆記和圖片，不含 PDF 等其他檔案",
    "The folder of your graph. Notes and images come along, other files such as PDFs don’t",
  ],
  "imports.sourceObsidian": [
    "Obsidian 或 Markdown 文件夹",
    "Obsidian 或 Markdown 資料夾",
    "Obsidian or a Markdown folder",
  ],
  "imports.sourceObsidianHint": [
    "选择仓库，或任何放着 .md 文件的文件夹。只导入笔记和图片，不含 PDF 等其他文件，文件夹会变成标签。开头写着 type 的笔记会归入你的同名类型，并带上属性",
    "選擇儲存庫，或任何放著 .md 檔案的資料夾。只匯入筆記和圖片，不含 PDF 等其他檔案，資料夾會變成標籤。開頭寫著 type 的筆記會歸入你的同名類型，並帶上屬性",
    "Your vault, or any folder with .md files. Notes and images come along, other files such as PDFs don’t. Folders become tags. Notes that begin with a “type” of yours get its properties",
  ],
  "imports.sourceFlomo": ["flomo", "flomo", "flomo"],
  "imports.sourceFlomoHint": [
    "导出的 ZIP 文件，内容会放进日志",
    "匯出的 ZIP 檔案，內容會放進日誌",
    "The exported ZIP file. Memos go into the journal",
  ],
  "imports.desktopOnly": [
    "请在电脑上导入文件夹",
    "請在電腦上匯入資料夾",
    "Folders can be imported on a computer",
  ],
  "imports.choose": ["选择文件", "選擇檔案", "Choose file"],
  "imports.chooseFolder": ["选择文件夹", "選擇資料夾", "Choose folder"],
  "imports.folderFound": [
    "“{{v0}}”：{{v1}} 篇笔记，{{v2}} 张图片，共 {{v3}}",
    "「{{v0}}」：{{v1}} 篇筆記，{{v2}} 張圖片，共 {{v3}}",
    "“{{v0}}”, {{v3}}. Notes: {{v1}}, images: {{v2}}",
  ],
  "imports.folderSkipped": [
    "{{count}} 篇笔记超过 {{v0}}，不会导入",
    "{{count}} 篇筆記超過 {{v0}}，不會匯入",
    {
      one: "{{count}} note is larger than {{v0}} and stays out",
      other: "{{count}} notes are larger than {{v0}} and stay out",
    },
  ],
  "imports.folderSkippedDrawings": [
    "{{count}} 幅绘图超过 {{v0}}，不会导入",
    "{{count}} 幅繪圖超過 {{v0}}，不會匯入",
    {
      one: "{{count}} drawing is larger than {{v0}} and stays out",
      other: "{{count}} drawings are larger than {{v0}} and stay out",
    },
  ],
  "imports.folderSkippedImages": [
    "{{count}} 张图片超过 {{v0}}，不会导入",
    "{{count}} 張圖片超過 {{v0}}，不會匯入",
    {
      one: "{{count}} image is larger than {{v0}} and stays out",
      other: "{{count}} images are larger than {{v0}} and stay out",
    },
  ],
  "imports.folderSkippedOthers": [
    "{{count}} 个其他类型的文件不会导入",
    "{{count}} 個其他類型的檔案不會匯入",
    {
      one: "{{count}} file of another kind stays out",
      other: "{{count}} files of other kinds stay out",
    },
  ],
  "imports.folderSkippedMore": [
    "还有 {{count}} 个",
    "還有 {{count}} 個",
    { one: "and {{count}} more", other: "and {{count}} more" },
  ],
  "imports.packing": [
    "正在打包：{{v0}} / {{v1}}",
    "正在打包：{{v0}} / {{v1}}",
    "Packing {{v0}} of {{v1}}",
  ],
  "imports.uploadFolder": ["上传", "上傳", "Upload"],
  "imports.cancel": ["取消", "取消", "Cancel"],
  "imports.dismiss": ["知道了", "知道了", "Dismiss"],
  "imports.resume": ["继续上传", "繼續上傳", "Resume upload"],
  "imports.confirm": ["导入", "匯入", "Import"],
  "imports.continue": ["继续导入", "繼續匯入", "Continue"],
  "imports.confirmWarning": [
    "再次导入只会带来有变化的内容。新笔记重名时会加上编号，日记会接在当天已有的内容后面，其他笔记不会被改动。",
    "再次匯入只會帶來有變化的內容。新筆記重名時會加上編號，日記會接在當天已有的內容後面，其他筆記不會被改動。",
    "Importing again only brings what has changed. A new note whose title is taken gets a number. Days are added to your journal. Your other notes stay as they are.",
  ],
  "imports.uploading": [
    "正在上传：{{v0}} / {{v1}}",
    "正在上傳：{{v0}} / {{v1}}",
    "Uploading {{v0}} of {{v1}}",
  ],
  "imports.uploadStopped": [
    "上传中断了。选择同一个文件即可继续。",
    "上傳中斷了。選擇同一個檔案即可繼續。",
    "The upload was interrupted. Choose the same file to go on.",
  ],
  "imports.uploadStoppedFolder": [
    "上传中断了。请取消，然后重新选择文件夹。",
    "上傳中斷了。請取消，然後重新選擇資料夾。",
    "The upload was interrupted. Cancel it and choose the folder again.",
  ],
  "imports.uploadElsewhere": [
    "正在另一台设备或另一个页面上传。",
    "正在另一台裝置或另一個頁面上傳。",
    "Another device or page is uploading this.",
  ],
  "imports.checking": ["正在检查内容…", "正在檢查內容…", "Looking through it…"],
  "imports.importing": [
    "图片 {{v0}} / {{v1}}，笔记 {{v2}} / {{v3}}",
    "圖片 {{v0}} / {{v1}}，筆記 {{v2}} / {{v3}}",
    "Images {{v0}} of {{v1}}, notes {{v2}} of {{v3}}",
  ],
  "imports.failedMidway": [
    "导入在第 {{v0}} / {{v1}} 篇笔记处中断。继续导入不会产生重复。",
    "匯入在第 {{v0}} / {{v1}} 篇筆記處中斷。繼續匯入不會產生重複。",
    "The import stopped after {{v0}} of {{v1}} notes. Going on adds nothing twice.",
  ],
  "imports.failedKept": [
    "已经导入的笔记会保留。",
    "已經匯入的筆記會保留。",
    "The notes that had arrived are kept.",
  ],
  "imports.failedKeptTag": [
    "已经导入的笔记会保留，可以通过标签“{{v0}}”找到。",
    "已經匯入的筆記會保留，可以透過標籤「{{v0}}」找到。",
    "The notes that had arrived are kept. Find them by the tag “{{v0}}”.",
  ],
  "imports.doneAt": [
    "{{v0}} 导入了 {{count}} 篇笔记",
    "{{v0}} 匯入了 {{count}} 篇筆記",
    { one: "{{count}} note imported, {{v0}}", other: "{{formattedCount}} notes imported, {{v0}}" },
  ],
  "imports.imagesMoving": [
    "正在保存图片：{{v0}} / {{v1}}",
    "正在儲存圖片：{{v0}} / {{v1}}",
    "Saving images: {{v0}} of {{v1}}",
  ],
  "imports.imagesFailed": [
    "{{count}} 张图片没有保存下来",
    "{{count}} 張圖片沒有儲存下來",
    { one: "{{count}} image could not be saved", other: "{{count}} images could not be saved" },
  ],
  "imports.imagesFailedSome": [
    "有些图片没有保存下来",
    "有些圖片沒有儲存下來",
    "Some images could not be saved",
  ],
  "imports.reportNotes": [
    "{{count}} 篇笔记，{{v0}}",
    "{{count}} 篇筆記，{{v0}}",
    { one: "{{count}} note with {{v0}}", other: "{{formattedCount}} notes with {{v0}}" },
  ],
  "imports.reportLines": [
    "{{count}} 个段落",
    "{{count}} 個段落",
    { one: "{{count}} line", other: "{{formattedCount}} lines" },
  ],
  "imports.reportTrashed": [
    "其中 {{count}} 篇在回收站",
    "其中 {{count}} 篇在垃圾桶",
    { one: "{{count}} of them in the trash", other: "{{count}} of them in the trash" },
  ],
  "imports.reportDeleted": [
    "{{count}} 篇笔记已在这里删除，不会导入",
    "{{count}} 篇筆記已在這裡刪除，不會匯入",
    {
      one: "{{count}} note was deleted here and stays away",
      other: "{{count}} notes were deleted here and stay away",
    },
  ],
  "imports.reportBack": [
    "找回 {{count}} 篇已删除的笔记",
    "找回 {{count}} 篇已刪除的筆記",
    { one: "{{count}} deleted note comes back", other: "{{count}} deleted notes come back" },
  ],
  "imports.bringBack": [
    "找回已删除的 {{count}} 篇笔记",
    "找回已刪除的 {{count}} 篇筆記",
    { one: "Bring the deleted note back", other: "Bring the {{count}} deleted notes back" },
  ],
  "imports.reportMergedDays": [
    "{{count}} 天的内容放进日志",
    "{{count}} 天的內容放進日誌",
    { one: "{{count}} day goes into the journal", other: "{{count}} days go into the journal" },
  ],
  "imports.reportSourceTag": [
    "新笔记都带有标签“{{v0}}”",
    "新筆記都帶有標籤「{{v0}}」",
    "New notes get the tag “{{v0}}”",
  ],
  "imports.reportAssets": [
    "{{count}} 张图片",
    "{{count}} 張圖片",
    { one: "{{count}} image", other: "{{formattedCount}} images" },
  ],
  "imports.reportRemoteImages": [
    "{{count}} 张图片仍从网上读取",
    "{{count}} 張圖片仍從網路讀取",
    {
      one: "{{count}} image stays on the web",
      other: "{{count}} images stay on the web",
    },
  ],
  "imports.reportImagesFailed": [
    "{{count}} 张图片找不到",
    "{{count}} 張圖片找不到",
    { one: "{{count}} image is missing", other: "{{count}} images are missing" },
  ],
  "imports.reportHome": ["首页会被替换", "首頁會被替換", "The home page is replaced"],
  "imports.reportSettings": ["包含设置", "包含設定", "Settings are included"],
  "imports.reportRenamed": [
    "{{count}} 篇笔记因重名而改了标题",
    "{{count}} 篇筆記因重名而改了標題",
    {
      one: "{{count}} note got another title, as its own was taken",
      other: "{{count}} notes got other titles, as theirs were taken",
    },
  ],
  "imports.reportAliases": [
    "{{count}} 个别名已被占用，没有导入",
    "{{count}} 個別名已被占用，沒有匯入",
    {
      one: "{{count}} alias is taken and stays out",
      other: "{{count}} aliases are taken and stay out",
    },
  ],
  "imports.reportProblems": [
    "其他问题：{{count}} 个",
    "其他問題：{{count}} 個",
    { one: "{{count}} other problem", other: "{{count}} other problems" },
  ],
  "imports.reportUnlisted": [
    "还有 {{count}} 个问题没有列出",
    "還有 {{count}} 個問題沒有列出",
    { one: "{{count}} more problem isn’t listed", other: "{{count}} more problems aren’t listed" },
  ],
  "imports.problem.file_too_large": [
    "{{count}} 篇笔记超过 {{v0}}，不会导入",
    "{{count}} 篇筆記超過 {{v0}}，不會匯入",
    {
      one: "{{count}} note is larger than {{v0}} and stays out",
      other: "{{count}} notes are larger than {{v0}} and stay out",
    },
  ],
  "imports.problem.file_too_large_unknown": [
    "{{count}} 个文件太大，不会导入",
    "{{count}} 個檔案太大，不會匯入",
    {
      one: "{{count}} file is too large and stays out",
      other: "{{count}} files are too large and stay out",
    },
  ],
  "imports.problem.note_too_long": [
    "{{count}} 篇笔记超过 {{v0}} 段，不会导入",
    "{{count}} 篇筆記超過 {{v0}} 段，不會匯入",
    {
      one: "{{count}} note has more than {{v0}} lines and stays out",
      other: "{{count}} notes have more than {{v0}} lines and stay out",
    },
  ],
  "imports.problem.item_too_long": [
    "{{count}} 项内容太长，不会导入",
    "{{count}} 項內容太長，不會匯入",
    {
      one: "{{count}} item is too long and stays out",
      other: "{{count}} items are too long and stay out",
    },
  ],
  "imports.problem.asset_too_large": [
    "{{count}} 张图片超过 {{v0}}，不会导入",
    "{{count}} 張圖片超過 {{v0}}，不會匯入",
    {
      one: "{{count}} image is larger than {{v0}} and stays out",
      other: "{{count}} images are larger than {{v0}} and stay out",
    },
  ],
  "imports.problem.image_not_moved": [
    "{{count}} 张图片找不到，原文会保留",
    "{{count}} 張圖片找不到，原文會保留",
    {
      one: "{{count}} image is missing. Its place in the text is kept",
      other: "{{count}} images are missing. Their places in the text are kept",
    },
  ],
  "imports.problem.file_not_moved": [
    "{{count}} 个附件不会导入，它们的名称和路径会留在原文里",
    "{{count}} 個附件不會匯入，它們的名稱和路徑會留在原文裡",
    {
      one: "{{count}} linked file stays out. Its name and path are kept in the text",
      other: "{{count}} linked files stay out. Their names and paths are kept in the text",
    },
  ],
  "imports.problem.image_unused": [
    "{{count}} 张图片不在任何笔记里，不会导入",
    "{{count}} 張圖片不在任何筆記裡，不會匯入",
    {
      one: "{{count}} image is in no note and stays out",
      other: "{{count}} images are in no note and stay out",
    },
  ],
  "imports.problem.encoding_guessed": [
    "{{count}} 篇笔记使用旧的文字编码，编码是推测的，请检查有没有乱码",
    "{{count}} 篇筆記使用舊的文字編碼，編碼是推測的，請檢查有沒有亂碼",
    {
      one: "{{count}} note has an old encoding that had to be guessed. Check its accents",
      other: "{{count}} notes have an old encoding that had to be guessed. Check their accents",
    },
  ],
  "imports.warning.html": [
    "{{count}} 篇笔记含有 HTML，会以文字显示",
    "{{count}} 篇筆記含有 HTML，會以文字顯示",
    {
      one: "{{count}} note contains HTML, which shows as text",
      other: "{{count}} notes contain HTML, which shows as text",
    },
  ],
  "imports.noticeReady": [
    "“{{v0}}”已检查完，可以导入了",
    "「{{v0}}」已檢查完，可以匯入了",
    "“{{v0}}” is ready to import",
  ],
  "imports.noticeRejected": [
    "“{{v0}}”无法导入",
    "「{{v0}}」無法匯入",
    "“{{v0}}” can’t be imported",
  ],
  "imports.noticeDone": [
    "从“{{v0}}”导入了 {{count}} 篇笔记",
    "從「{{v0}}」匯入了 {{count}} 篇筆記",
    {
      one: "{{count}} note imported from “{{v0}}”",
      other: "{{formattedCount}} notes imported from “{{v0}}”",
    },
  ],
  "imports.noticeFailed": [
    "“{{v0}}”的导入中断了，可以继续",
    "「{{v0}}」的匯入中斷了，可以繼續",
    "The import of “{{v0}}” stopped. You can continue it",
  ],
  "imports.noticeFailedStopped": [
    "“{{v0}}”的导入失败了",
    "「{{v0}}」的匯入失敗了",
    "The import of “{{v0}}” failed",
  ],
  "imports.noticeImagesDone": [
    "“{{v0}}”的 {{count}} 张图片已保存",
    "「{{v0}}」的 {{count}} 張圖片已儲存",
    {
      one: "{{count}} image of “{{v0}}” is saved",
      other: "{{formattedCount}} images of “{{v0}}” are saved",
    },
  ],
  "imports.errorOffline": [
    "连不上服务器，请联网后再试",
    "連不上伺服器，請連線後再試",
    "The server can’t be reached. Try again when you are online",
  ],
  "imports.errorUnavailable": [
    "现在无法导入，请稍后再试",
    "現在無法匯入，請稍後再試",
    "Importing isn’t possible right now. Please try again later",
  ],
  "imports.errorRunning": [
    "已有一个导入正在进行",
    "已有一個匯入正在進行",
    "Another import is still running",
  ],
  "imports.errorTooLarge": [
    "一次最多导入 1 GB",
    "一次最多匯入 1 GB",
    "An import can hold 1 GB at most",
  ],
  "imports.errorPicturesTooLarge": [
    "一次最多导入 1 GB。请先把一部分图片移出文件夹，导入后换成另一部分，再导入一次。已导入的图片会保留",
    "一次最多匯入 1 GB。請先把一部分圖片移出資料夾，匯入後換成另一部分，再匯入一次。已匯入的圖片會保留",
    "An import can hold 1 GB at most. Move some of the pictures out of the folder, and import it again with the others afterwards. Those that came before stay",
  ],
  "imports.badZip": ["ZIP 文件已损坏", "ZIP 檔案已損毀", "The ZIP file is damaged"],
  "imports.notSameFile": [
    "这不是刚才上传的那个文件",
    "這不是剛才上傳的那個檔案",
    "This isn’t the file whose upload was interrupted",
  ],
  "imports.notPlenkOsExport": [
    "这不是 morvi-os 的导出包",
    "這不是 morvi-os 的匯出包",
    "This isn’t an export of morvi-os",
  ],
  "imports.notFlomoExport": [
    "这不是 flomo 的导出文件",
    "這不是 flomo 的匯出檔案",
    "This isn’t an export of flomo",
  ],
  "imports.notLogseqGraph": [
    "这个文件夹不是 Logseq 图谱",
    "這個資料夾不是 Logseq 圖譜",
    "This folder isn’t a Logseq graph",
  ],
  "imports.notObsidianVault": [
    "这个文件夹里没有 Markdown 笔记",
    "這個資料夾裡沒有 Markdown 筆記",
    "This folder has no Markdown notes",
  ],
  "imports.allNotesTooLarge": [
    "所有笔记都超过 {{v0}}",
    "所有筆記都超過 {{v0}}",
    "All notes are larger than {{v0}}",
  ],
  "imports.allNotesTooLong": [
    "所有笔记都超过 {{v0}} 或 {{v1}} 段",
    "所有筆記都超過 {{v0}} 或 {{v1}} 段",
    "All notes are larger than {{v0}} or have more than {{v1}} lines",
  ],
  "imports.reason.not_plenkos_export": [
    "这不是 morvi-os 的导出包",
    "這不是 morvi-os 的匯出包",
    "This isn’t an export of morvi-os",
  ],
  "imports.reason.newer_version": [
    "这个导出包来自更新的版本，请先更新",
    "這個匯出包來自更新的版本，請先更新",
    "This export was made by a newer version. Update first",
  ],
  "imports.reason.corrupt_package": ["导出包已损坏", "匯出包已損毀", "The export is damaged"],
  "imports.reason.not_tamblesorin_export": [
    "这不是 Tamblesorin 的导出文件",
    "這不是 Tamblesorin 的匯出檔案",
    "This isn’t an export of Tamblesorin",
  ],
  "imports.reason.not_logseq_graph": [
    "这不是 Logseq 图谱",
    "這不是 Logseq 圖譜",
    "This isn’t a Logseq graph",
  ],
  "imports.reason.not_obsidian_vault": [
    "这不是 Obsidian 仓库",
    "這不是 Obsidian 儲存庫",
    "This isn’t an Obsidian vault",
  ],
  "imports.reason.not_flomo_export": [
    "这不是 flomo 的导出文件",
    "這不是 flomo 的匯出檔案",
    "This isn’t an export of flomo",
  ],
  "imports.reason.not_zip": ["这不是 ZIP 文件", "這不是 ZIP 檔案", "This isn’t a ZIP file"],
  "imports.reason.bad_zip": [
    "ZIP 文件已损坏，请重新上传",
    "ZIP 檔案已損毀，請重新上傳",
    "The ZIP file is damaged. Please upload it again",
  ],
  "imports.reason.too_many_files": ["文件太多", "檔案太多", "There are too many files in it"],
  "imports.reason.too_large": [
    "解压后的内容太大",
    "解壓縮後的內容太大",
    "Its contents are too large",
  ],
  "imports.reason.suspicious_compression": [
    "压缩率异常，出于安全没有打开",
    "壓縮率異常，基於安全沒有開啟",
    "It would unpack to far more than it should, so it was not opened",
  ],
  "imports.reason.unsafe_path": [
    "含有不安全的文件路径",
    "含有不安全的檔案路徑",
    "It has files with unsafe paths",
  ],
  "imports.reason.empty_package": ["里面没有笔记", "裡面沒有筆記", "There are no notes in it"],
  "imports.reason.too_big_to_process": [
    "内容太大，无法处理",
    "內容太大，無法處理",
    "It is too big to process",
  ],
  "imports.reason.format_unknown": [
    "还不能读取这个应用的导出文件",
    "還不能讀取這個應用程式的匯出檔案",
    "Exports of this application can’t be read yet",
  ],
  "imports.reason.package_gone": [
    "服务器上没有这个导入包了，请重新导入，不会产生重复",
    "伺服器上沒有這個匯入包了，請重新匯入，不會產生重複",
    "The server no longer has the package. Import it again: nothing comes twice",
  ],
  "imports.reason.server_stopped": [
    "导入进行中，服务器两次意外停止。可以继续导入，不会产生重复",
    "匯入進行中，伺服器兩次意外停止。可以繼續匯入，不會產生重複",
    "The server stopped unexpectedly twice during the import. You can continue it: nothing comes twice",
  ],
  "imports.reason.other": ["导入失败了", "匯入失敗了", "The import failed"],
} as const satisfies TextTable
