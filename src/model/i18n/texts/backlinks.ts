/*
 * Holds the wording of the panel that lists the places linking to a note or mentioning it, with
 * its filter, order and layout.
 */
import type { TextTable } from "../textRow.ts"

/**
 * `v0` is the number of places: with 12, `showAll` gives "显示全部 12 处" and "Show all 12". The two
 * orders by time go by the last edit, which the Chinese texts say outright and the English ones
 * leave out.
 */
export const backlinksTexts = {
  "backlinks.link": ["链接", "連結", "Link"],
  "backlinks.section": ["链接与提及", "連結與提及", "Links and mentions"],
  "backlinks.tabBacklinks": ["链接到本篇", "連結到本篇", "Links here"],
  "backlinks.tabMentions": ["提到本篇", "提到本篇", "Mentions"],
  "backlinks.filter": ["按类型筛选", "依類型篩選", "Filter by type"],
  "backlinks.sort": ["排序", "排序", "Order"],
  "backlinks.sortRecent": ["最近修改", "最近修改", "Newest first"],
  "backlinks.sortOldest": ["最早修改", "最早修改", "Oldest first"],
  "backlinks.sortTitle": ["按标题", "依標題", "By title"],
  "backlinks.layout": ["布局", "版面", "Layout"],
  "backlinks.layoutCards": ["卡片", "卡片", "Cards"],
  "backlinks.layoutList": ["列表", "清單", "List"],
  "backlinks.places": ["{{v0}} 处", "{{v0}} 處", "{{v0}} places"],
  "backlinks.expandHit": ["展开", "展開", "Show all of it"],
  "backlinks.collapseHit": ["收起", "收合", "Show less"],
  "backlinks.showAll": ["显示全部 {{v0}} 处", "顯示全部 {{v0}} 處", "Show all {{v0}}"],
  "backlinks.linkAll": ["全部链接", "全部連結", "Link all"],
} as const satisfies TextTable
