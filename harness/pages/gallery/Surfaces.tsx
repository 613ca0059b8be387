/*
 * Shows alerts, loading and empty states, a list that can be reordered, and the colours and text
 * styles of notes. Nearly all of it is fixed markup. Only the list has state: the drag hook
 * reports where an item was dropped, and the list then stores a new order. The colour samples
 * build the names of CSS variables and classes from lists, so each entry needs a matching style.
 */
import { BookOpen, Hash } from "lucide-react"
import { useState } from "react"
import { Button } from "#shared/controls/Button.tsx"
import { InlineAlert } from "#shared/controls/InlineAlert.tsx"
import { EmptyState, SkeletonLines } from "#shared/controls/Placeholders.tsx"
import { useDragReorder } from "#shared/controls/useDragReorder.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { Row, Section } from "./GallerySection.tsx"

/**
 * The hook finds the rows through the list ref and their data-drag-id, and marker says at which
 * row the drop line is drawn. The line is a shadow, which takes no space, so the rows don't move
 * during a drag.
 */
const Reorder = () => {
  // The names are also the React keys and the drag ids, so they must be unique.
  const [names, setNames] = useState(["间隔重复", "如何阅读一本书", "2026 第四季度目标"])
  const { list, marker, start } = useDragReorder<HTMLUListElement>((dragged, target, after) => {
    // The dragged name goes out first, so that the target's index below is already right for the
    // shortened list.
    const rest = names.filter(name => name !== dragged)
    // With A, B, C and A dropped after C, rest is B, C, the index is 1 + 1 = 2, and the result is
    // B, C, A. Dropped before C, the index is 1 and gives B, A, C. The target must be another
    // name, as the dragged one is no longer in rest.
    rest.splice(rest.indexOf(target) + Number(after), 0, dragged)
    setNames(rest)
  })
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
 * The alerts come in all four kinds used here, two of them with an action and one with a title.
 * The reorderable list stands last.
 */
export const States = () => (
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
      <EmptyState action={<Button look="outline">开始写</Button>}>这一天还没有笔记。</EmptyState>
    </div>
    <Reorder />
  </Section>
)

/**
 * Each name needs two CSS variables, such as --type-book for the icon and --type-book-text for the
 * word beside it.
 */
const classes =
  "concept idea page daily time okr task database tag book person movie zevrin template".split(" ")

/**
 * The code sample is coloured by hand with the highlight classes, without a highlighter. It can be
 * focused, so that the keyboard can scroll it when it is too wide.
 */
export const Writing = () => (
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
