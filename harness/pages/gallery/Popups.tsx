/*
 * Gives each kind of popup a button that opens it: menu, popover, dialogs, alert, side sheet,
 * search palette and toasts. Most popups pair a trigger with their content and keep track of being
 * open by themselves, while the alert is opened through state and the toasts through function
 * calls. The buttons have a data-open attribute that names their popup, so they can be found
 * without their labels. The actions inside are samples and change no notes.
 */
import {
  Copy,
  FileText,
  Lightbulb,
  Plus,
  Sparkles,
  SquareArrowOutUpRight,
  Trash2,
} from "lucide-react"
import { useState } from "react"
import { AlertDialog, AlertDialogAction, AlertDialogCancel } from "#shared/controls/AlertDialog.tsx"
import { Button } from "#shared/controls/Button.tsx"
import {
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
  CommandResults,
} from "#shared/controls/CommandList.tsx"
import { Dialog, DialogClose, DialogContent, DialogTrigger } from "#shared/controls/Dialog.tsx"
import { TextField } from "#shared/controls/Field.tsx"
import {
  Menu,
  MenuCheckboxItem,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
  MenuSub,
  MenuSubContent,
  MenuSubTrigger,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { SheetContent } from "#shared/controls/Sheet.tsx"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"
import { Row, Section } from "./GallerySection.tsx"

/**
 * A plain function that is called, not a component, so its items become direct children of the
 * menu content. It has one of each kind of item: with a hint, with a submenu, checked, in a radio
 * group, disabled and destructive. The checked item and the radio group have fixed values without
 * handlers, so choosing another one changes nothing here.
 */
const menuItems = () => (
  <>
    <MenuLabel>笔记</MenuLabel>
    <MenuItem hint="⌘↵">
      <SquareArrowOutUpRight aria-hidden />
      在新标签页打开
    </MenuItem>
    <MenuItem hint="⌘C">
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
    <MenuItem destructive hint="⌫">
      <Trash2 aria-hidden />
      移到回收站
    </MenuItem>
  </>
)

/**
 * Shows the palette as it looks in the middle of a search. The default value "a" is that of the
 * first item. The bold part of the titles is written out by hand and doesn't follow what is typed.
 * The item values a, b and c must differ across both groups, since they tell the items apart.
 */
const Palette = () => (
  <CommandList label="搜索" defaultValue="a">
    <CommandInput size="lg" placeholder="搜索笔记、内容和命令" aria-label="搜索" />
    <CommandResults>
      <CommandEmpty>没有找到</CommandEmpty>
      <CommandGroup heading="笔记">
        <CommandItem value="a" hint="↵" className="min-h-10">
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
        <CommandItem value="c" hint="⌘↵" className="min-h-10">
          <Plus aria-hidden />
          新建概念“间隔”
        </CommandItem>
      </CommandGroup>
    </CommandResults>
  </CommandList>
)

/**
 * The buttons inside asChild triggers become the triggers themselves, so there is no second button
 * around them. The sheet and the palette both use the same Dialog root as the ordinary dialog: the
 * sheet swaps in other content, and the palette uses the plain variant at the top. The titles and
 * labels are given even where the design shows none.
 */
export const Popups = () => {
  // The alert has no trigger of its own. Its button sets this to true, and the alert reports back
  // through onOpenChange, which closes it again after cancelling or confirming.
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
            // One click shows both toasts, so that the error with its description and close button
            // can be compared with the plain one and its action.
            showErrorToast("无法保存", { description: "磁盘空间不足。", closeButton: true })
            // The toast stays for 60,000 ms, a minute, which leaves time to look at it. Its undo
            // action does nothing.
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
