// Every control in every state, for development: /app/gallery.html?theme=nord&mode=dark&contrast=high
import "./styles/app.css"
import {
  Bell,
  BookOpen,
  Copy,
  FileText,
  Hash,
  Lightbulb,
  List,
  Network,
  PanelRight,
  Plus,
  Search,
  Sparkles,
  SquareArrowOutUpRight,
  Star,
  Trash2,
} from "lucide-react"
import { type ReactNode, useState } from "react"
import { createRoot } from "react-dom/client"
import {
  initTheme,
  setColorMode,
  setColorTheme,
  setContrast,
} from "#core/navigation/theme/themeStore.ts"
import { initLanguage } from "#model/i18n/translate.ts"
import { AlertDialog, AlertDialogAction, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"
import { Button, type ButtonProps } from "#shared/controls/Button.tsx"
import { Checkbox } from "#shared/controls/Checkbox.tsx"
import {
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
  CommandResults,
} from "#shared/controls/CommandList.tsx"
import { ContextMenu } from "#shared/controls/ContextMenu.tsx"
import { Dialog, DialogClose, DialogContent, DialogTrigger } from "#shared/controls/Dialog.tsx"
import { EmptyState } from "#shared/controls/EmptyState.tsx"
import { Field, TextArea, TextField } from "#shared/controls/Field.tsx"
import { TooltipProvider } from "#shared/controls/HintTooltip.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import {
  Menu,
  MenuCheckboxItem,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"
import { MenuSub, MenuSubContent, MenuSubTrigger } from "#shared/controls/MenuSub.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { Select } from "#shared/controls/Select.tsx"
import { SheetContent } from "#shared/controls/Sheet.tsx"
import { SkeletonLines } from "#shared/controls/Skeleton.tsx"
import { Switch } from "#shared/controls/Switch.tsx"
import { Tab, TabList, TabPanel, Tabs } from "#shared/controls/Tabs.tsx"
import { Toaster } from "#shared/controls/Toaster.tsx"
import { ToggleGroup, ToggleGroupItem } from "#shared/controls/ToggleGroup.tsx"
import { useDragReorder } from "#shared/controls/useDragReorder.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { builtInThemes, type ColorMode, type ContrastChoice } from "#shared/lib/theme/themes.ts"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"

/**
 * A titled group. The heading is an h2, below the h1 that `Writing` puts at the top of the page.
 */
const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="grid gap-3.5">
    <h2 className="text-xs font-medium text-muted-foreground">{title}</h2>
    {children}
  </section>
)

/**
 * Wraps, so a long set of controls continues on the next line of a narrow window rather than
 * running out of it.
 */
const Row = ({ children }: { children: ReactNode }) => (
  <div className="flex flex-wrap items-center gap-2.5">{children}</div>
)

/**
 * The type rejects a look that `Button` doesn't have, but it can't tell when one is missing: a
 * look added there has to be added here by hand.
 */
const looks: NonNullable<ButtonProps["look"]>[] = [
  "primary",
  "secondary",
  "outline",
  "quiet",
  "destructive",
]

/**
 * Crosses three sizes with the five looks and adds a disabled button to each size, which makes 3 ×
 * 6 = 18. Only the outline look carries an icon, so every size appears both with and without one.
 * The last row shows the icon buttons: with a hint of keys, pressed with a detail, small, and
 * disabled.
 */
const Buttons = () => (
  <Section title="按钮 Buttons">
    {(["lg", "md", "sm"] as const).map(size => (
      <Row key={size}>
        {looks.map(look => (
          <Button key={look} look={look} size={size}>
            {look === "outline" && <Plus aria-hidden />}
            {look === "primary" ? "新建笔记" : look}
          </Button>
        ))}
        <Button disabled size={size}>
          disabled
        </Button>
      </Row>
    ))}
    <Row>
      <IconButton label="通知" keys="G N">
        <Bell aria-hidden />
      </IconButton>
      <IconButton label="右侧面板" keys="⌘." detail="再按一次收起" pressed>
        <PanelRight aria-hidden />
      </IconButton>
      <IconButton label="收藏" size="sm">
        <Star aria-hidden />
      </IconButton>
      <IconButton label="搜索" disabled>
        <Search aria-hidden />
      </IconButton>
    </Row>
  </Section>
)

/**
 * Shows the controls for choosing. Most of them keep their own state from a default value or stand
 * in a fixed one; only the range and the first switch are steered from here.
 */
const Choices = () => {
  // Two tones and two sizes make four segmented controls, and all share this value: choosing "day"
  // in one moves the other three as well. The union has to match the option values below.
  const [range, setRange] = useState<"day" | "week" | "all">("week")
  // Belongs to the first switch alone. The partly checked box also gets its state from outside,
  // but as a fixed value without a handler, so nothing here moves it on.
  const [on, setOn] = useState(true)
  return (
    <Section title="选择 Choices">
      <Row>
        {(["muted", "primary"] as const).map(tone =>
          (["sm", "md"] as const).map(size => (
            <SegmentedControl
              key={tone + size}
              label={`范围 ${tone} ${size}`}
              tone={tone}
              size={size}
              value={range}
              onChange={setRange}
              options={[
                { value: "day", label: "今天" },
                { value: "week", label: "本周" },
                { value: "all", label: "全部", title: "不限时间" },
              ]}
            />
          )),
        )}
      </Row>
      <Row>
        <Switch aria-label="开" checked={on} onCheckedChange={setOn} />
        <Switch aria-label="关" />
        <Switch aria-label="停用" disabled />
        <Checkbox aria-label="空" />
        <Checkbox aria-label="紧急" edge="quadrant-1" />
        <Checkbox aria-label="重要" edge="quadrant-2" />
        <Checkbox aria-label="选中" defaultChecked />
        <Checkbox aria-label="部分" checked="indeterminate" />
        <Checkbox aria-label="完成" defaultChecked faded />
        <Checkbox aria-label="停用" disabled />
        <ToggleGroup type="multiple" defaultValue={["list"]} label="视图">
          <ToggleGroupItem value="list" aria-label="列表">
            <List aria-hidden />
          </ToggleGroupItem>
          <ToggleGroupItem value="graph" aria-label="图谱">
            <Network aria-hidden />
          </ToggleGroupItem>
        </ToggleGroup>
      </Row>
      <Tabs defaultValue="links">
        <TabList label="相关内容">
          <Tab value="links">反向链接 4</Tab>
          <Tab value="mentions">未链接提及 2</Tab>
          <Tab value="tasks">任务 3</Tab>
        </TabList>
        <TabPanel value="links" className="px-2.5 pt-2.5 text-muted-foreground">
          周二之前要和 Mara 对一遍复盘。
        </TabPanel>
      </Tabs>
    </Section>
  )
}

/**
 * Shows text fields with a hint and with an error, then the two ways of using `Field`. Its child
 * is a function that receives `control`: the select takes only the id from it, while the text area
 * takes everything, so each control can be tied to its label.
 */
const Fields = () => {
  // The select is the only field here with state of its own in this component. The text fields and
  // the text area start from a default or a placeholder, and what is typed into them goes nowhere.
  const [zone, setZone] = useState("")
  return (
    <Section title="输入 Fields">
      <div className="grid gap-5 sm:grid-cols-2">
        <TextField label="名称" placeholder="未命名" hint="出现在侧栏与链接里。" />
        <TextField label="别名" defaultValue="间隔重复" error="已有同名笔记" />
        <Field label="时区">
          {control => (
            <Select
              id={control.id}
              value={zone}
              onChange={setZone}
              options={[
                { value: "", label: "跟随设备" },
                { value: "sh", label: "上海" },
                { value: "ny", label: "New York" },
                { value: "x", label: "不可用", disabled: true },
              ]}
            />
          )}
        </Field>
        <Field label="说明">
          {control => <TextArea {...control} defaultValue="第二遍，是为了和作者争论。" />}
        </Field>
      </div>
    </Section>
  )
}

/**
 * A function and not a finished element, because `ContextMenu` takes it uncalled as `items`, while
 * the plain menu calls it and puts the result inside `MenuContent`. Both therefore show the same
 * rows. The checkbox and the radio group have fixed values and no handlers, so choosing them
 * changes nothing here. The rows cover a note at the end, a submenu, and disabled, inset and
 * destructive items.
 */
const menuItems = () => (
  <>
    <MenuLabel>笔记</MenuLabel>
    <MenuItem note="⌘↵">
      <SquareArrowOutUpRight aria-hidden />
      在新标签页打开
    </MenuItem>
    <MenuItem note="⌘C">
      <Copy aria-hidden />
      复制链接
    </MenuItem>
    <MenuSub>
      <MenuSubTrigger>
        <FileText aria-hidden />
        转换为
      </MenuSubTrigger>
      <MenuSubContent>
        <MenuItem>概念</MenuItem>
        <MenuItem>想法</MenuItem>
      </MenuSubContent>
    </MenuSub>
    <MenuSeparator />
    <MenuCheckboxItem checked>显示属性</MenuCheckboxItem>
    <MenuRadioGroup value="list">
      <MenuRadioItem value="list">列表</MenuRadioItem>
      <MenuRadioItem value="board">看板</MenuRadioItem>
    </MenuRadioGroup>
    <MenuSeparator />
    <MenuItem disabled inset>
      没有可撤销的操作
    </MenuItem>
    <MenuItem destructive note="⌫">
      <Trash2 aria-hidden />
      移到回收站
    </MenuItem>
  </>
)

/**
 * Gathers what opens above the page. Each opener has a `data-open` name of its own, from "menu" to
 * "toast", which tells them apart whatever their text says. Nothing behind the buttons is real:
 * saving, creating and deleting have no handlers.
 */
const Popups = () => {
  // The alert dialog is given no trigger, unlike the dialogs around it, so the button has to open
  // it through this state. `onOpenChange` writes to the same state, which lets the dialog close
  // itself.
  const [asking, setAsking] = useState(false)
  return (
    <Section title="浮层 Popups">
      <Row>
        <Menu>
          <MenuTrigger asChild>
            <Button data-open="menu">菜单</Button>
          </MenuTrigger>
          <MenuContent className="w-64">{menuItems()}</MenuContent>
        </Menu>
        <ContextMenu items={menuItems} label="笔记">
          <Button look="outline" data-open="context">
            右键
          </Button>
        </ContextMenu>
        <Popover>
          <PopoverTrigger asChild>
            <Button data-open="popover">弹出框</Button>
          </PopoverTrigger>
          <PopoverContent label="改名" className="grid gap-3.5">
            <TextField label="标题" defaultValue="如何阅读一本书" />
            <Button look="primary">保存</Button>
          </PopoverContent>
        </Popover>
        <Dialog>
          <DialogTrigger asChild>
            <Button data-open="dialog">对话框</Button>
          </DialogTrigger>
          <DialogContent
            width="sm"
            title="新建模板"
            description="以后新建同类笔记时，会先填入这些内容。"
            actions={
              <>
                <DialogClose asChild>
                  <Button>取消</Button>
                </DialogClose>
                <Button look="primary">创建</Button>
              </>
            }
          >
            <TextField label="名称" placeholder="读书笔记" />
          </DialogContent>
        </Dialog>
        <Button data-open="alert" onClick={() => setAsking(true)}>
          确认
        </Button>
        <AlertDialog
          open={asking}
          onOpenChange={setAsking}
          title="永久删除 12 篇笔记？"
          description="它们会从所有设备上消失，无法恢复。"
        >
          <AlertDialogCancel>取消</AlertDialogCancel>
          <AlertDialogAction look="destructive">永久删除</AlertDialogAction>
        </AlertDialog>
        <Dialog>
          <DialogTrigger asChild>
            <Button data-open="sheet">侧边</Button>
          </DialogTrigger>
          <SheetContent side="left" label="导航">
            <div className="grid gap-1 p-2.5">
              {["日志", "任务", "全部笔记"].map(name => (
                <button key={name} type="button" className="menu-row">
                  {name}
                </button>
              ))}
            </div>
          </SheetContent>
        </Dialog>
        <Dialog>
          <DialogTrigger asChild>
            <Button data-open="palette">搜索面板</Button>
          </DialogTrigger>
          <DialogContent plain place="top" width="md" title="搜索" className="max-w-160">
            <Palette />
          </DialogContent>
        </Dialog>
        <Button
          data-open="toast"
          onClick={() => {
            // One click raises both kinds of toast, so they can be seen together: an error with a
            // description and a close button, then a plain one with an action.
            showErrorToast("无法保存", { description: "磁盘空间不足。", closeButton: true })
            // Asks for a duration of 60_000, far above the 8000 of the undo toast for a daily
            // note, which leaves time to look at it. The action is there for its looks and undoes
            // nothing.
            showToast("已移到回收站", {
              duration: 60_000,
              action: { label: "撤销", run: () => {} },
            })
          }}
        >
          提示
        </Button>
      </Row>
    </Section>
  )
}

/**
 * A search panel with fixed results. The default value "a" names the first item, so the two have
 * to change together, and each item needs a value of its own. `Popups` may use this constant
 * although it is defined further down, because nothing renders before the last line of the module.
 */
const Palette = () => (
  <CommandList label="搜索" defaultValue="a">
    <CommandInput size="lg" placeholder="搜索笔记、内容和命令" aria-label="搜索" />
    <CommandResults>
      <CommandEmpty>没有找到</CommandEmpty>
      <CommandGroup heading="笔记">
        <CommandItem value="a" note="↵" className="min-h-10">
          <Lightbulb aria-hidden className="text-type-concept" />
          <span>
            <b className="font-semibold">间隔</b>重复
          </span>
        </CommandItem>
        <CommandItem value="b" className="min-h-10">
          <Sparkles aria-hidden className="text-type-idea" />
          <span>
            <b className="font-semibold">间隔</b>与拖延
          </span>
        </CommandItem>
      </CommandGroup>
      <CommandGroup heading="新建">
        <CommandItem value="c" note="⌘↵" className="min-h-10">
          <Plus aria-hidden />
          新建概念“间隔”
        </CommandItem>
      </CommandGroup>
    </CommandResults>
  </CommandList>
)

/**
 * A list whose rows can be dragged into another order. `useDragReorder` follows the pointer and
 * reports the drop; the order itself lives here.
 */
const Reorder = () => {
  // The names serve as React keys, as drag ids and as the values that the drop looks for, so no
  // two may be equal. With a duplicate, taking out the dragged row would remove both.
  const [names, setNames] = useState(["间隔重复", "如何阅读一本书", "2026 第四季度目标"])
  const { list, marker, start } = useDragReorder<HTMLUListElement>((dragged, target, after) => {
    // The dragged row is taken out before the target is looked up, so the index below already fits
    // the shortened list. `filter` also makes a new array, which keeps the splice away from
    // React's state.
    const rest = names.filter(name => name !== dragged)
    // With A, B, C and A dropped after C, `rest` is B, C; C has index 1, plus 1 for after gives 2,
    // and the result is B, C, A. Dropped before C, A goes in at 1: B, A, C. The target has to be
    // another row than the dragged one, since it is looked up without it.
    rest.splice(rest.indexOf(target) + Number(after), 0, dragged)
    setNames(rest)
  })
  // The ref gives the hook the list, and each row passes the same name as its `data-drag-id` and
  // to `start`; the marker comes back with that id. The line for the drop is a shadow 2px below or
  // above the row, and as a shadow takes no room, the rows don't shift while one is dragged over
  // them.
  return (
    <ul ref={list} className="max-w-72">
      {names.map(name => (
        <li
          key={name}
          data-drag-id={name}
          onPointerDown={event => start(event, name)}
          className={classNames(
            "menu-row",
            marker?.id === name &&
              (marker.after ? "shadow-[0_2px_var(--primary)]" : "shadow-[0_-2px_var(--primary)]"),
          )}
        >
          <BookOpen aria-hidden className="text-type-book" />
          {name}
        </li>
      ))}
    </ul>
  )
}

/**
 * Shows the messages a page can carry in place of or beside its content: the four kinds of alert,
 * with and without an action or a title, then a page that is loading next to one that is empty.
 * The list to reorder stands at the end, since its marker is a state too.
 */
const States = () => (
  <Section title="状态 States">
    <InlineAlert
      kind="info"
      action={
        <Button look="outline" size="sm">
          重新载入
        </Button>
      }
    >
      新版本已经就绪。
    </InlineAlert>
    <InlineAlert kind="success">全部修改已经同步。</InlineAlert>
    <InlineAlert kind="warning" title="离线">
      修改保存在这台设备上，联网后会自动同步。
    </InlineAlert>
    <InlineAlert
      kind="error"
      action={
        <Button look="outline" size="sm">
          重试
        </Button>
      }
    >
      这篇笔记没有载入。
    </InlineAlert>
    <div className="grid items-center gap-5 sm:grid-cols-2">
      <SkeletonLines label="正在载入" lines={4} />
      <EmptyState icon={<FileText />} action={<Button look="outline">开始写</Button>}>
        这一天还没有笔记。
      </EmptyState>
    </div>
    <Reorder />
  </Section>
)

/**
 * Each name is put into two CSS variables, so "book" reads `--type-book` for the icon and
 * `--type-book-text` for the word. Where a variable isn't defined, the colour is simply inherited,
 * so a missing one shows as plain text and not as an error.
 */
const classes =
  "concept idea page daily time okr task database tag book person movie zevrin template".split(" ")

/**
 * Shows the text styles and the colours of the theme. Type and text colours are set as inline
 * styles, because their variable names are put together at run time. The `scale-` classes are put
 * together too, and Tailwind finds only names written out in full, so their rules can't come from
 * its scan of this source. The code sample is coloured by hand, span by span, and shows the
 * highlight colours without running a highlighter.
 */
const Writing = () => (
  <Section title="文字 Writing">
    <h1 className="page-title">间隔重复</h1>
    <p className="text-outline">
      复习的间隔应该由
      <mark className="rounded-xs bg-find-hit px-0.5 text-inherit">遗忘的速度</mark>
      决定，而不是日历。The interval grows by a factor:{" "}
      <code className="rounded-xs bg-inline-code-bg px-1 py-0.5 text-compact text-inline-code-fg">
        next = last × ease
      </code>
    </p>
    <Row>
      {classes.map(name => (
        <span key={name} className="inline-flex items-center gap-1.5">
          <Hash aria-hidden style={{ color: `var(--type-${name})` }} />
          <span style={{ color: `var(--type-${name}-text)` }}>{name}</span>
        </span>
      ))}
    </Row>
    <Row>
      {["m1", "m2", "m3", "m4", "m5", "s1", "s2", "s3", "s4", "s5"].map(level => (
        <span key={level} className={`scale-chip scale-${level}`}>
          {level}
        </span>
      ))}
      {["red", "orange", "green", "blue", "purple", "gray"].map(name => (
        <span key={name} style={{ color: `var(--text-${name})` }}>
          {name}
        </span>
      ))}
    </Row>
    {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls. */}
    <pre tabIndex={0} className="overflow-x-auto rounded-lg bg-muted px-4 py-2.5 text-compact">
      <code>
        <span className="text-hl-keyword">const</span> <span className="text-hl-title">next</span> =
        (last: <span className="text-hl-attr">number</span>) =&gt; last *{" "}
        <span className="text-hl-number">2.5</span>{" "}
        <span className="text-hl-comment">{"// ease"}</span>{" "}
        <span className="text-hl-string">"天"</span>
      </code>
    </pre>
  </Section>
)

/**
 * The provider surrounds all sections, so the hints of the icon buttons share one delay. `Toaster`
 * stands once, outside the sheet, and shows what the toast button in `Popups` raises.
 */
const Gallery = () => (
  <TooltipProvider delay={500}>
    <div className="min-h-full bg-sidebar md:p-2">
      <main className="sheet mx-auto grid max-w-215 gap-8.5 px-5 py-6.5 md:px-14">
        <Writing />
        <Buttons />
        <Choices />
        <Fields />
        <Popups />
        <States />
      </main>
    </div>
    <Toaster />
  </TooltipProvider>
)

/**
 * Read once while the module loads, so another theme, mode or contrast needs the page to be loaded
 * again with another query.
 */
const query = new URLSearchParams(location.search)
// Chinese is asked for whatever the browser prefers, which matches the texts written into the
// samples. `save` does nothing, so the gallery keeps no choice of language.
initLanguage({ preferred: ["zh-CN"], save: () => {} })
// Comes before the three setters, so that what the query asks for is applied on top of what this
// sets up.
initTheme(() => [])
// `get` answers null for a parameter that is absent, and then the first built-in theme is taken.
setColorTheme(query.get("theme") ?? builtInThemes[0].id)
// The cast checks nothing at run time: the query has to hold one of the values of `ColorMode`.
// Without the parameter the mode is light, whatever the device is set to.
setColorMode((query.get("mode") ?? "light") as ColorMode)
// Works like the mode, with "default" when the query doesn't name a contrast.
setContrast((query.get("contrast") ?? "default") as ContrastChoice)
// Rendering comes last, so the first picture already has its language and colours. The page must
// contain an element with the id "root".
createRoot(document.getElementById("root")!).render(<Gallery />)
