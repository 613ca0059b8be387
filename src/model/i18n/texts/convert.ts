import type { TextTable } from "../textRow.ts"

export const convertTexts = {
  "convert.title": ["转为笔记", "轉為筆記", "Turn into a note"],
  "convert.supported": [
    "一次只能转换一个文字块",
    "一次只能轉換一個文字區塊",
    "Works on one block of text at a time",
  ],
  "convert.changed": [
    "内容在此期间有改动，请重试",
    "內容在此期間有變動，請重試",
    "The notes have changed in the meantime. Try again.",
  ],
  "convert.conflict": [
    "标题重复，请先改成不同的标题",
    "標題重複，請先改成不同的標題",
    "Two titles are the same. Change one of them first.",
  ],
  "convert.invalid": ["这里的内容不能转换", "這裡的內容不能轉換", "This can't be converted"],
} as const satisfies TextTable
