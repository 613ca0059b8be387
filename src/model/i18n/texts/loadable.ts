import type { TextTable } from "../languages.ts"

/** For parts of the application that don't load. The page's first script has them, too. */
export const loadableTexts = {
  "loadable.moduleUpdated": [
    "应用已更新，重新加载后就能打开这里",
    "應用程式已更新，重新載入後就能開啟這裡",
    "The app has been updated. Reload the page to open this.",
  ],
  "loadable.offline": [
    "连不上服务器，而这个功能还没有下载到这台设备。请稍后再试",
    "連不上伺服器，而這個功能還沒有下載到這台裝置。請稍後再試",
    "The server can’t be reached, and this part of the app isn’t on this device yet. Try again in a moment.",
  ],
  "loadable.incomplete": [
    "应用没有加载完整，重新加载后再试一次",
    "應用程式沒有載入完整，請重新載入再試一次",
    "The app didn’t load completely. Reload the page to try again.",
  ],
  "loadable.firstTime": [
    "正在加载应用，下次会立即打开",
    "正在載入應用程式，下次會立即開啟",
    "Loading the app. Next time it opens at once.",
  ],
  "loadable.reload": ["重新加载", "重新載入", "Reload"],
} as const satisfies TextTable
