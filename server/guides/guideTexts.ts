/** The guides that every account gets, in all languages. */
import type { Guide, GuideLanding, GuideStep } from "#exchange/parseGuides.ts"
import type { Texts } from "../accounts/accountLanguage.ts"

/**
 * A step as the note shows it and as the progress counts it. `noteBlocks` uses `lead`, `text` and
 * `hasLine`, while `guideValues` stores only `id`, `on`, `where` and `optional` in the guide's
 * row. `completeGuide` looks for the `id` among the keys of the progress, so under another `id` a
 * step that was done counts as missing.
 */
interface NoteStep extends GuideStep {
  /** The instruction in a few words. `text` follows and explains it. */
  readonly lead: Texts
  /**
   * Comes right after the bold `lead` with nothing between them, so it has to bring its own colon
   * or space, as " with Tab" does after "Indent a line".
   */
  readonly text: Texts
  /** Adds an empty line below the step, to try it out. */
  readonly hasLine?: true
}

/**
 * The `id` goes into the id of the guide's row for each account and into `guide_id` of its
 * progress. Under a new `id`, earlier progress is no longer found.
 */
export interface GuideTexts extends Pick<Guide, "id" | "priority"> {
  /**
   * Also the title of the note that `writeNote` makes. A note that exists keeps the title it has.
   */
  readonly name: Texts
  /**
   * Stored in `entry` for each supported language, whereas `name` is stored only in the one passed
   * to `offerGuides`.
   */
  readonly label: Texts
  /**
   * `textsOf` picks the language for all of it but `size`. A `{nickname}` in the title is stored
   * as it stands.
   */
  readonly modal: {
    readonly size: "default" | "large"
    readonly title: Texts
    readonly body: Texts
    readonly cta: Texts
    readonly skip: Texts
  }
  /**
   * Only the kind `doc` can be started through `guideRoutes`.
   */
  readonly landing: GuideLanding
  /** Only offered in the sidebar to new accounts. */
  readonly isForNewcomers?: true
  /** The text above the steps in the guide's note. */
  readonly intro?: readonly Texts[]
  /**
   * May be empty. `completeGuide` does nothing then, and `offerGuides` completes the guide when
   * the application is opened again after `started_at` was set.
   */
  readonly steps: readonly NoteStep[]
  readonly outro?: readonly Texts[]
}

/**
 * Each text has simplified Chinese, traditional Chinese and English, in this order. A guide's
 * position is stored as `sort`. `writeGuides` compares all values with the stored row, so a change
 * here reaches an account when `offerGuides` runs next, but notes made before keep their text.
 * With a limit of 30 days, an account of 10 days gets the first guide with the trigger `whatsNew`,
 * one of 40 days with `menu`.
 */
export const guideTexts: readonly GuideTexts[] = [
  {
    id: "onboarding",
    priority: 10,
    name: ["新手指南", "新手指南", "First steps"],
    label: ["新手指南", "新手指南", "First steps"],
    modal: {
      size: "large",
      title: ["欢迎，{nickname}", "歡迎，{nickname}", "Welcome, {nickname}"],
      body: [
        "花几分钟试试最常用的五件事。指南就是一篇笔记，可以边看边写。\n以后想看，随时可以从账号菜单打开。",
        "花幾分鐘試試最常用的五件事。指南就是一篇筆記，可以邊看邊寫。\n以後想看，隨時可以從帳號選單開啟。",
        "Try the five things you’ll use most. It takes a few minutes, in a note that you can write in.\nYou can always find it in your account menu.",
      ],
      cta: ["打开指南", "開啟指南", "Open the guide"],
      skip: ["不用了", "不用了", "No, thanks"],
    },
    landing: { kind: "doc" },
    isForNewcomers: true,
    intro: [
      [
        "每做到一步，前面的方框会自己打勾。顺序随意，在哪篇笔记里做都算。",
        "每做到一步，前面的方框會自己打勾。順序隨意，在哪篇筆記裡做都算。",
        "Each box ticks itself once you’ve done the step, in any order and in any note.",
      ],
    ],
    steps: [
      {
        id: "write",
        on: "block.edited",
        where: { nonEmpty: true },
        lead: ["写一行", "寫一行", "Write a line"],
        text: [
          "：就写在下面，或者写进今天的日志。写下就存好了，不用保存。",
          "：就寫在下面，或者寫進今天的日誌。寫下就存好了，不用儲存。",
          " right below, or in today’s journal. It’s saved as you type.",
        ],
        hasLine: true,
      },
      {
        id: "indent",
        on: "block.indented",
        lead: ["缩进一行", "縮排一行", "Indent a line"],
        text: [
          "：按 Tab，它就归到上一行下面；按 Shift+Tab 退回来。手机上先选中文字，再点工具栏里的缩进。",
          "：按 Tab，它就歸到上一行下面；按 Shift+Tab 退回來。手機上先選取文字，再點工具列裡的縮排。",
          " with Tab, and it belongs to the one above. Shift+Tab takes it back. On a phone, select some text and choose Indent.",
        ],
      },
      {
        id: "link",
        on: "link.created",
        lead: ["链接一篇笔记", "連結一篇筆記", "Link a note"],
        text: [
          "：输入 [[ 和它的标题。还没有这篇笔记？在菜单里新建就行。",
          "：輸入 [[ 和它的標題。還沒有這篇筆記？在選單裡新增就行。",
          ": type [[ and its title. If there’s no such note yet, you can create it on the spot.",
        ],
      },
      {
        id: "task",
        on: "object.created",
        where: { classId: "RootTask" },
        lead: ["记一个任务", "記一個任務", "Add a task"],
        text: [
          "：输入 /，选“任务”，再写要做的事。它也会出现在侧边栏的“任务”里。",
          "：輸入 /，選「任務」，再寫要做的事。它也會出現在側邊欄的「任務」裡。",
          ": type /, choose Task, and write what there is to do. You’ll also find it under Tasks in the sidebar.",
        ],
      },
      {
        id: "search",
        on: "search.performed",
        lead: ["找回写过的东西", "找回寫過的東西", "Find what you wrote"],
        text: [
          "：点侧边栏的搜索，输入几个字，打开一条结果。",
          "：點側邊欄的搜尋，輸入幾個字，開啟一筆結果。",
          ": open the search in the sidebar, type a word or two, and pick a result.",
        ],
      },
    ],
    outro: [
      [
        "在别处写过笔记？“设置”的“数据”里可以全部导入。",
        "在別處寫過筆記？「設定」的「資料」裡可以全部匯入。",
        "Have notes elsewhere? Bring them along under Data in the settings.",
      ],
      [
        "看完了，这篇笔记可以随时删掉。",
        "看完了，這篇筆記可以隨時刪掉。",
        "When you’re done, feel free to delete this note.",
      ],
    ],
  },
  {
    id: "related-notes",
    priority: 0,
    name: ["相关笔记", "相關筆記", "Related notes"],
    label: ["新功能：相关笔记", "新功能：相關筆記", "New: related notes"],
    modal: {
      size: "default",
      title: ["发现相近的笔记", "發現相近的筆記", "Notes that belong together"],
      body: [
        "打开一篇笔记时，右侧面板可以列出意思相近的其他笔记。这项功能默认关闭，在设置里打开。",
        "開啟一篇筆記時，右側面板可以列出意思相近的其他筆記。這項功能預設關閉，在設定裡開啟。",
        "The panel on the right can show notes that are close in meaning to the one you’re reading. It’s off until you turn it on in the settings.",
      ],
      cta: ["去设置", "前往設定", "Show me"],
      skip: ["不用了", "不用了", "No, thanks"],
    },
    landing: { kind: "settings", section: "ai", anchor: "ai-related" },
    steps: [],
  },
]
