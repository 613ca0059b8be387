/*
 * Words the dialog that turns a block of text into a note of its own, leaving a link in its place.
 * The rows cover the fields, what the new note will contain, the progress and the reasons for
 * refusing.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The English of children puts the number last so that it needs no plural form: a count of 1 ends
 * in "the text of the note: 1." and a count of 5 fits just as well. The refusals ask for different
 * reactions: changed and busy call for another try, conflict for a different title, while invalid
 * offers no remedy. The title in applying is quoted in both Chinese texts but not in English.
 */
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
  "convert.description": [
    "这一行会变成链接，通到新笔记。",
    "這一行會變成連結，通到新筆記。",
    "The line becomes a link to the new note.",
  ],
  "convert.name": ["标题", "標題", "Title"],
  "convert.type": ["类型", "類型", "Type"],
  "convert.children": [
    "下面的 {{count}} 行会成为新笔记的正文。",
    "下面的 {{count}} 行會成為新筆記的內文。",
    "Lines below it that become the text of the note: {{count}}.",
  ],
  "convert.template": [
    "新笔记从这个类型的模板开始。",
    "新筆記從這個類型的範本開始。",
    "The note begins with the template of its type.",
  ],
  "convert.original": [
    "原来这一行也会留在里面。",
    "原來這一行也會留在裡面。",
    "The line itself is kept in it too.",
  ],
  "convert.refresh": ["重新读取", "重新讀取", "Read again"],
  "convert.working": ["正在转换…", "正在轉換…", "Converting…"],
  "convert.confirm": ["转为笔记", "轉為筆記", "Make the note"],
  "convert.applying": ["正在创建“{{title}}”…", "正在建立「{{title}}」…", "Making {{title}}…"],
  "convert.busy": [
    "另一个合并或转换还在进行，请稍候。",
    "另一個合併或轉換還在進行，請稍候。",
    "Another merge or conversion is still running. Try again in a moment.",
  ],
} as const satisfies TextTable
