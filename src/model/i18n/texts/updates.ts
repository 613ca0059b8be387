/*
 * Wording for new versions of the app, for the changelog and for the guides. The largest group
 * leads through an outdated client: a badge, then the automatic update as it is looked for and
 * downloaded, and manual steps per platform when that did not work. The web has texts of its own,
 * because there a reload that saves first takes the place of an install. Most rows hold one string
 * per language, but the rows of steps hold a list per language, and the two shapes have to be read
 * in different ways.
 */
import type { TextTable } from "../languages.ts"

/**
 * Read the rows of steps with `translateObject`, which hands over the list as it stands.
 * `translate` takes anything but a string for a set of plural forms, finds no "other" in a list
 * and returns the key. Lists are not filled either, so a {{placeholder}} in a step would show as
 * written. Keep the steps of a row in the same number and order in all three languages.
 * `saveFailed` says that the page was not reloaded, so it fits only where a failed save stops the
 * reload. `whatsNewUnseen` wraps a finished label: “What’s new” becomes “What’s new, not seen
 * yet”.
 */
export const updatesTexts = {
  // In the lists of steps, the names of buttons and menus stand between pairs of "**".
  "clientVersion.newVersion": ["有新版本了", "有新版本了", "A new version is ready"],
  "clientVersion.reload": ["重新加载", "重新載入", "Reload"],
  "clientVersion.saving": ["正在保存…", "正在儲存…", "Saving…"],
  "clientVersion.saveFailed": [
    "还没能保存刚写的内容，所以没有重新加载。请再试一次。",
    "還沒能儲存剛寫的內容，所以沒有重新載入。請再試一次。",
    "Your latest edits could not be saved yet, so the page was not reloaded. Please try again.",
  ],
  "clientVersion.outdated.badge": ["需要更新", "需要更新", "Update needed"],
  "clientVersion.outdated.badgeAuto": ["正在更新", "正在更新", "Updating"],
  "clientVersion.outdated.badgeWeb": ["有新版本", "有新版本", "New version"],
  "clientVersion.outdated.webTitle": [
    "重新加载后继续使用",
    "重新載入後繼續使用",
    "Reload to go on",
  ],
  "clientVersion.outdated.webReload": ["保存并重新加载", "儲存並重新載入", "Save and reload"],
  "clientVersion.outdated.safeWeb": [
    "这个版本已经不能同步了。你写的内容会先保存在这台设备上。",
    "這個版本已經不能同步了。你寫的內容會先儲存在這台裝置上。",
    "This version can no longer sync. What you wrote is saved on this device first.",
  ],
  "clientVersion.outdated.upgradingTitle": [
    "正在检查更新",
    "正在檢查更新",
    "Looking for the update",
  ],
  "clientVersion.outdated.upgradingBody": [
    "这个版本已经不能同步了。应用会自己更新，通常不到一分钟。",
    "這個版本已經不能同步了。應用程式會自己更新，通常不到一分鐘。",
    "This version can no longer sync. The app updates itself, usually in less than a minute.",
  ],
  "clientVersion.outdated.downloadingTitle": [
    "正在下载新版本",
    "正在下載新版本",
    "Downloading the new version",
  ],
  "clientVersion.outdated.downloadingBody": [
    "下载完成后应用会自己重新打开。网络较慢时需要几分钟。",
    "下載完成後應用程式會自己重新開啟。網路較慢時需要幾分鐘。",
    "The app reopens by itself when the download is done. On a slow connection this takes a few minutes.",
  ],
  "clientVersion.outdated.stepsTitle": [
    "请手动更新应用",
    "請手動更新應用程式",
    "Please update the app yourself",
  ],
  "clientVersion.outdated.stepsLead": [
    "自动更新没有成功。按下面几步就能装好新版本：",
    "自動更新沒有成功。按下面幾步就能裝好新版本：",
    "The automatic update did not work. These steps install the new version:",
  ],
  "clientVersion.outdated.stepsMac": [
    ["退出应用（**⌘Q**）。", "重新打开，等待更新完成。", "如果还是旧版本，请下载安装包重新安装。"],
    [
      "結束應用程式（**⌘Q**）。",
      "重新開啟，等待更新完成。",
      "如果還是舊版本，請下載安裝檔重新安裝。",
    ],
    [
      "Quit the app (**⌘Q**).",
      "Open it again and wait for the update.",
      "If the version is still the old one, download the installer and install it again.",
    ],
  ],
  "clientVersion.outdated.stepsWindows": [
    [
      "关闭应用的**所有窗口**。",
      "重新打开，等待更新完成。",
      "如果还是旧版本，请下载安装包重新安装。",
    ],
    [
      "關閉應用程式的**所有視窗**。",
      "重新開啟，等待更新完成。",
      "如果還是舊版本，請下載安裝檔重新安裝。",
    ],
    [
      "Close **all windows** of the app.",
      "Open it again and wait for the update.",
      "If the version is still the old one, download the installer and install it again.",
    ],
  ],
  "clientVersion.outdated.stepsIos": [
    ["打开 **App Store**，点右上角的头像。", "找到 morvi-os，点**更新**。", "重新打开应用。"],
    ["開啟 **App Store**，點右上角的頭像。", "找到 morvi-os，點**更新**。", "重新開啟應用程式。"],
    [
      "Open the **App Store** and tap your picture at the top right.",
      "Find morvi-os and tap **Update**.",
      "Open the app again.",
    ],
  ],
  "clientVersion.outdated.stepsAndroid": [
    [
      "从最近任务里**划掉**应用。",
      "重新打开，等待更新完成。",
      "如果还是旧版本，请在应用商店里更新。",
    ],
    [
      "從最近使用的應用程式裡**滑掉**它。",
      "重新開啟，等待更新完成。",
      "如果還是舊版本，請在應用程式商店裡更新。",
    ],
    [
      "**Swipe** the app away from the recent apps.",
      "Open it again and wait for the update.",
      "If the version is still the old one, update it in your app store.",
    ],
  ],
  "clientVersion.outdated.safe": [
    "你写的内容都保存在这台设备上，更新后会继续同步。",
    "你寫的內容都儲存在這台裝置上，更新後會繼續同步。",
    "Everything you wrote is safe on this device and syncs after the update.",
  ],
  "clientVersion.outdated.safeGate": [
    "这台设备上的笔记都还在，更新后就能打开。",
    "這台裝置上的筆記都還在，更新後就能開啟。",
    "The notes on this device are untouched and open again after the update.",
  ],
  "clientVersion.outdated.manualDesktop": [
    "等不及的话，也可以退出应用再重新打开。",
    "等不及的話，也可以結束應用程式再重新開啟。",
    "In a hurry? Quit the app and open it again.",
  ],
  "clientVersion.outdated.manualMobile": [
    "等不及的话，也可以关掉应用再重新打开。",
    "等不及的話，也可以關掉應用程式再重新開啟。",
    "In a hurry? Close the app and open it again.",
  ],

  "changelog.title": ["更新日志", "更新日誌", "Changelog"],
  "changelog.intro": ["每个版本带来了什么。", "每個版本帶來了什麼。", "What each version brought."],
  "changelog.type.add": ["新增", "新增", "New"],
  "changelog.type.improve": ["改进", "改進", "Better"],
  "changelog.type.fix": ["修复", "修正", "Fixed"],
  "changelog.platform.all": ["所有平台", "所有平台", "All platforms"],
  "changelog.platform.web": ["网页", "網頁", "Web"],
  "changelog.platform.mac": ["Mac", "Mac", "Mac"],
  "changelog.platform.windows": ["Windows", "Windows", "Windows"],
  "changelog.platform.ios": ["iOS", "iOS", "iOS"],
  "changelog.platform.android": ["Android", "Android", "Android"],

  "guides.whatsNew": ["新功能", "新功能", "What’s new"],
  "guides.whatsNewUnseen": ["{{label}}（未读）", "{{label}}（未讀）", "{{label}}, not seen yet"],
  "guides.completed": ["“{{name}}”全部完成", "「{{name}}」全部完成", "You’ve completed “{{name}}”"],
  "guides.stepDone": ["已完成", "已完成", "Done"],
  "guides.stepAuto": ["做到后会自己打勾", "做到後會自己打勾", "Ticks itself once you’ve done it"],
  "guides.preparing": [
    "正在准备指南，好了会告诉你",
    "正在準備指南，好了會告訴你",
    "Your guide is on its way. You’ll hear when it’s here.",
  ],
  "guides.ready": ["指南准备好了", "指南準備好了", "Your guide is ready"],
  "guides.open": ["打开", "開啟", "Open"],
  "guides.startFailed": [
    "指南没能打开，请稍后再试（{{v0}}）",
    "指南未能開啟，請稍後再試（{{v0}}）",
    "The guide could not be opened. Try again later ({{v0}}).",
  ],
} as const satisfies TextTable
