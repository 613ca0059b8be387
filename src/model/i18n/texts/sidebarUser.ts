/*
 * Labels for the account menu in the sidebar, including a name for accounts that have none, the
 * guide for beginners, and the ways to get the app on a Mac, a phone or a computer.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The menu label takes {{name}}; the text for an unnamed account can fill that slot, which gives
 * "Account menu of Unnamed account". Installing has two wordings because phones speak of a home
 * screen.
 */
export const sidebarUserTexts = {
  "sidebarUser.menuFor": ["{{name}}的账号菜单", "{{name}}的帳號選單", "Account menu of {{name}}"],
  "sidebarUser.noName": ["未命名账号", "未命名帳號", "Unnamed account"],
  "sidebarUser.guide": ["新手指南", "新手指南", "First steps"],
  "sidebarUser.downloadMac": ["下载 Mac 应用", "下載 Mac 應用程式", "Download the Mac app"],
  "sidebarUser.installMobile": ["添加到主屏幕", "加入主畫面", "Add to the home screen"],
  "sidebarUser.installDesktop": ["安装到这台电脑", "安裝到這台電腦", "Install on this computer"],
} as const satisfies TextTable
