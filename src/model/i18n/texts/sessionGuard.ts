import type { TextTable } from "../textRow.ts"

export const sessionGuardTexts = {
  "sessionGuard.accountWithContact": [
    "{{name}}（{{contact}}）",
    "{{name}}（{{contact}}）",
    "{{name}} ({{contact}})",
  ],
  "sessionGuard.loginOwnerHint": [
    "这台设备上保存着{{account}}的笔记",
    "這台裝置上保存著{{account}}的筆記",
    "This device holds the notes of {{account}}",
  ],
  "sessionGuard.unknownAccount": ["另一个账号", "另一個帳號", "another account"],
} as const satisfies TextTable
