import type { TextTable } from "../textRow.ts"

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
} as const satisfies TextTable
