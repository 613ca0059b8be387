/*
 * Shows buttons, choices and fields in their sizes, looks and states, as three sections of the
 * gallery. Variants come from mapping over short lists, so a new look or size needs just one more
 * entry. A few controls are wired to local state to react to clicks, while others have fixed
 * values that show one state. Nothing is stored or passed between the sections.
 */
import { Bell, PanelRight, Plus, Search, Star } from "lucide-react"
import { useState } from "react"
import { Button, type ButtonProps } from "#shared/controls/Button.tsx"
import { Checkbox } from "#shared/controls/Checkbox.tsx"
import { Field, TextArea, TextField } from "#shared/controls/Field.tsx"
import { IconButton } from "#shared/controls/IconButton.tsx"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { Select } from "#shared/controls/Select.tsx"
import { Switch } from "#shared/controls/Switch.tsx"
import { Tab, TabList, TabPanel, Tabs } from "#shared/controls/Tabs.tsx"
import { Row, Section } from "./GallerySection.tsx"

/**
 * The look prop is optional, so NonNullable takes undefined out of its type. The order here is the
 * order in each row.
 */
const looks: NonNullable<ButtonProps["look"]>[] = [
  "primary",
  "secondary",
  "outline",
  "quiet",
  "destructive",
]

/**
 * Three sizes times five looks make 15 buttons, and each size adds a disabled one, 18 in all. The
 * outline look also has an icon, to show how it sits beside text. The primary one has a Chinese
 * label, and the rest show the name of their look.
 */
export const Buttons = () => (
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
 * Two tones times two sizes give four segmented controls. Their keys join both, as in "mutedsm",
 * to stay unique within the row. Of the switches and checkboxes only the first switch is tied to
 * state. The partly checked box has a fixed value and no handler, so that it keeps showing this
 * state.
 */
export const Choices = () => {
  // Shared by all four segmented controls, so a choice in one moves the others too and the
  // variants can be compared with the same value.
  const [range, setRange] = useState<"day" | "week" | "all">("week")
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
 * Field hands its child function the props that tie the control to its label. The text area takes
 * all of them, while the select takes just the id, because its value and handler come from the
 * state here.
 */
export const Fields = () => {
  // The select is controlled, so without this state a choice wouldn't show.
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
