/*
 * Holds the wording shown when someone signs in or out of the application, and when the server
 * cannot be reached or edits on the device have not been uploaded. Each key leads to a row of
 * three texts, in Simplified Chinese, Traditional Chinese and English.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The order within a row is a rule that the compiler cannot check: three plain strings fit
 * `TextRow` in any order, so swapped texts would show up in the wrong language. A row with a text
 * too few does fail to compile. `keptCopy` promises that signing in again with the same account
 * resumes the upload, while `keptCopyLocked` tells the user to finish that upload before changing
 * accounts, so the two cannot stand in for each other.
 */
export const accessTexts = {
  "access.loginTitle": ["登录后开始写", "登入後開始寫", "Sign in to start writing"],
  "access.loginHint": [
    "笔记保存在这台设备上，并同步到你的其他设备。断网时也能继续写。",
    "筆記儲存在這台裝置上，並同步到你的其他裝置。離線時也能繼續寫。",
    "Your notes live on this device and stay in sync with your others. You can keep writing offline.",
  ],
  "access.loginOrRegister": ["登录或注册", "登入或註冊", "Sign in or sign up"],
  "access.loginMethodsHint": [
    "还没有账号？在下一页就能创建。",
    "還沒有帳號？在下一頁就能建立。",
    "No account yet? You can create one on the next page.",
  ],
  "access.keptCopy": [
    "这台设备上还有没上传的修改。用原来的账号重新登录，就会继续上传。",
    "這台裝置上還有沒上傳的修改。用原來的帳號重新登入，就會繼續上傳。",
    "This device still holds edits that were not uploaded. Sign in with the same account to upload them.",
  ],
  "access.keptCopyLocked": [
    "这台设备上还有没上传的修改。请先用原来的账号登录，上传完再换账号。",
    "這台裝置上還有沒上傳的修改。請先用原來的帳號登入，上傳完再換帳號。",
    "This device still holds edits that were not uploaded. Sign in with the same account first; you can switch once they are uploaded.",
  ],
  "access.offlineTitle": ["连不上服务器", "連不上伺服器", "Can’t reach the server"],
  "access.offlineHint": [
    "第一次使用需要联网登录。之后没有网络也能打开笔记。",
    "第一次使用需要連線登入。之後沒有網路也能開啟筆記。",
    "The first sign-in needs a connection. After that, your notes open without one.",
  ],
  "access.retry": ["重试", "重試", "Try again"],
  "access.logout": ["退出登录", "登出", "Sign out"],
  "access.logoutFailed": [
    "没能退出登录。请检查网络后再试。",
    "沒能登出。請檢查網路後再試。",
    "Couldn’t sign out. Check your connection and try again.",
  ],
  "access.pendingUploads": [
    "还有修改没有上传，暂时不能退出登录。等同步完成后再试。",
    "還有修改沒有上傳，暫時不能登出。等同步完成後再試。",
    "Some edits are not uploaded yet. Sign out once syncing is done.",
  ],
  "access.singleUser": ["本机使用", "本機使用", "On this machine"],
} as const satisfies TextTable
