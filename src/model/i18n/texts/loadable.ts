import type { TextTable } from "../textRow.ts"

export const loadableTexts = {
  "loadable.moduleUpdated": [
    "应用已更新，重新加载后就能打开这里",
    "應用程式已更新，重新載入後就能開啟這裡",
    "The app has been updated. Reload the page to open this.",
  ],
  "loadable.reload": ["重新加载", "重新載入", "Reload"],
} as const satisfies TextTable
