/*
 * Holds the wording for links to notes and blocks: copying them, handing one over to the desktop
 * app, and choosing where links open.
 */
import type { TextTable } from "../textRow.ts"

/**
 * `handoffTitle` says that the app has opened, yet `handoffHint` allows for nothing having
 * happened, since the app may not be installed; the two texts need each other. The hint also
 * offers the browser, which `continueInBrowser` words as an action. Links and app links are named
 * apart in each language, so that a user can tell which of the two was copied.
 */
export const appLinksTexts = {
  "appLinks.copyBlockAppLink": [
    "复制块的应用链接",
    "複製區塊的應用程式連結",
    "Copy block app link",
  ],
  "appLinks.appLinkCopied": ["已复制应用链接", "已複製應用程式連結", "App link copied"],
  "appLinks.copyLink": ["复制链接", "複製連結", "Copy link"],
  "appLinks.copyLinkContext": ["当前笔记", "目前的筆記", "The note in view"],
  "appLinks.copyAppLink": ["复制应用链接", "複製應用程式連結", "Copy app link"],
  "appLinks.openInApp": ["在桌面应用中打开", "在桌面應用程式中開啟", "Open in the desktop app"],
  "appLinks.handoffTitle": [
    "已在桌面应用里打开",
    "已在桌面應用程式裡開啟",
    "Opened in the desktop app",
  ],
  "appLinks.handoffHint": [
    "没有反应？可能还没有安装桌面应用，也可以直接在浏览器里继续。",
    "沒有反應？可能還沒有安裝桌面應用程式，也可以直接在瀏覽器裡繼續。",
    "Nothing happened? The app may not be installed. You can also go on in the browser.",
  ],
  "appLinks.continueInBrowser": ["在浏览器里继续", "在瀏覽器裡繼續", "Continue in the browser"],
  "appLinks.tryAgain": ["再试一次", "再試一次", "Try again"],
  "appLinks.alwaysBrowser": [
    "以后都在浏览器里打开",
    "以後都在瀏覽器裡開啟",
    "Always open links in the browser",
  ],
  "appLinks.settingTitle": ["打开笔记链接", "開啟筆記連結", "Open links to notes"],
  "appLinks.settingHint": [
    "从别处点开的链接在哪里打开。",
    "從別處點開的連結在哪裡開啟。",
    "Where links open that you follow from elsewhere.",
  ],
  "appLinks.settingBrowser": ["浏览器", "瀏覽器", "Browser"],
  "appLinks.settingApp": ["桌面应用", "桌面應用程式", "Desktop app"],
} as const satisfies TextTable
