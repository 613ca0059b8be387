/*
 * Holds the messages for opening, revealing and copying the path of files on this computer,
 * including the cases where a link is refused or the file can't be opened. Each row gives one
 * message in Simplified Chinese, Traditional Chinese and English, in that order. The table is
 * plain data, and its import is type-only, so it adds nothing at run time.
 */
import type { TextTable } from "../textRow.ts"

/**
 * `as const` keeps the keys and strings as literal types, while `satisfies` checks the rows
 * against TextTable without widening them. The slot name `{{path}}` has to be spelled alike in all
 * three languages: with path "/tmp/a.txt", the English row reads "File not found: /tmp/a.txt".
 */
export const fileLinksTexts = {
  "fileLinks.otherComputer": [
    "该链接指向另一台电脑，只能链接本机上的文件",
    "該連結指向另一部電腦，只能連結本機上的檔案",
    "This address points to another computer. Only files on this one can be linked.",
  ],
  "fileLinks.badAddress": [
    "文件地址不完整或含有无效字符",
    "檔案位址不完整或含有無效字元",
    "The file address is incomplete or has characters that aren’t allowed.",
  ],
  "fileLinks.updateApp": [
    "请更新桌面应用后再打开本机文件",
    "請更新桌面應用程式後再開啟本機檔案",
    "Update the desktop app to open files on this computer",
  ],
  "fileLinks.desktopOnly": [
    "本机文件只能在桌面应用中打开",
    "本機檔案只能在桌面應用程式中開啟",
    "Files on this computer open in the desktop app only",
  ],
  "fileLinks.copyPath": ["复制路径", "複製路徑", "Copy path"],
  "fileLinks.pathCopied": ["已复制路径", "已複製路徑", "Path copied"],
  "fileLinks.programRevealed": [
    "为安全起见没有运行该程序，已在文件夹中显示",
    "為安全起見沒有執行該程式，已在資料夾中顯示",
    "For safety the program was not run. It is shown in its folder.",
  ],
  "fileLinks.notFound": [
    "找不到文件：{{path}}",
    "找不到檔案：{{path}}",
    "File not found: {{path}}",
  ],
  "fileLinks.failed": ["无法打开该文件", "無法開啟該檔案", "Couldn’t open the file"],
  "fileLinks.reveal": ["在文件夹中显示", "在資料夾中顯示", "Show in folder"],
} as const satisfies TextTable
