/*
 * Wording for a template that is used either for inserting into notes or for starting new ones. It
 * explains the current use, names the switch to the other use and confirms it afterwards.
 */
import type { TextTable } from "../textRow.ts"

/**
 * pageDefault says that new notes of a type do begin with the template, pageChoice only that they
 * can, so the choice depends on whether it is the default. toBlockTitle and toBlockBody form one
 * question, and the body names the template that takes over as fallback.
 */
export const templateBannerTexts = {
  "templateBanner.blockUse": [
    "在任何笔记里输入 / 并选“模板”即可插入。",
    "在任何筆記裡輸入 / 並選「範本」即可插入。",
    "Type / in any note and choose Template to insert it.",
  ],
  "templateBanner.toPage": ["改为新笔记模板", "改為新筆記範本", "Use for new notes"],
  "templateBanner.nowPage": [
    "现在是“{{type}}”的新笔记模板",
    "現在是「{{type}}」的新筆記範本",
    "Now a template for new notes of the type {{type}}",
  ],
  "templateBanner.pageDefault": [
    "新的“{{type}}”都用它开始。",
    "新的「{{type}}」都用它開始。",
    "New notes of the type {{type}} begin with it.",
  ],
  "templateBanner.pageChoice": [
    "新的“{{type}}”可以选它开始。",
    "新的「{{type}}」可以選它開始。",
    "New notes of the type {{type}} can begin with it.",
  ],
  "templateBanner.setDefault": ["设为默认", "設為預設", "Use by default"],
  "templateBanner.toBlock": ["改为插入模板", "改為插入範本", "Use for inserting"],
  "templateBanner.nowBlock": [
    "现在可以插入到任何笔记里",
    "現在可以插入到任何筆記裡",
    "You can now insert it into any note",
  ],
  "templateBanner.toBlockTitle": [
    "不再用于新笔记？",
    "不再用於新筆記？",
    "Stop using it for new notes?",
  ],
  "templateBanner.toBlockBody": [
    "新的“{{type}}”将改用“{{fallback}}”开始。",
    "新的「{{type}}」將改用「{{fallback}}」開始。",
    "New notes of the type {{type}} will begin with {{fallback}}.",
  ],
} as const satisfies TextTable
