/** The menu of a task in any list: status, quadrant, dates, repeat rule, opening and deleting. */
import { Check, CircleSlash2, Ellipsis } from "lucide-react"
import { type ReactNode, useState } from "react"
import { openObjectFromEvent } from "#core/navigation/links/linkClicks.tsx"
import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { showSaveFailure } from "#data/objects/recordChanges.ts"
import { trashWithNotice } from "#data/undo/trash.ts"
import { formatDateValue, parseDateValue } from "#model/dates/dateValue.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import {
  taskDateProperty,
  taskDeadlineProperty,
  taskRepeatProperty,
} from "#model/objects/builtinProperties.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { repeatPresets, sameInterval } from "#model/tasks/repeatRules.ts"
import { describeRepeat } from "#model/tasks/repeatText.ts"
import {
  isTaskClosed,
  plannedDayOf,
  type TaskStatus,
  taskQuadrantOf,
  taskQuadrants,
  taskStatuses,
  taskStatusOf,
} from "#model/tasks/taskModel.ts"
import { openProperty } from "#objects/properties/openedProperty.ts"
import { IconButton } from "#shared/controls/IconButton.tsx"
import {
  Menu,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  MenuSub,
  MenuSubContent,
  MenuSubTrigger,
  MenuTrigger,
} from "#shared/controls/Menu.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import {
  setTaskProperty,
  setTaskQuadrant,
  setTaskRepeat,
  setTaskStatus,
} from "../actions/taskWrites.ts"
import { completeRepeatingTask } from "../actions/ticking.ts"
import { onDay, quickDays } from "../dates/dateEdits.ts"
import { repeatRuleOf } from "../taskLog.ts"
import {
  quadrantColor,
  quadrantLabel,
  statusIcons,
  statusLabel,
  taskDateLabel,
} from "../taskLooks.ts"

/** A menu item for one of several values. A tick or a colour shows which one is chosen. */
const chosenProps = (isChosen: boolean) =>
  ({ role: "menuitemradio", "aria-checked": isChosen }) as const

/**
 * Draws nothing for a value that isn't chosen. Quadrants don't use this mark, they show the choice
 * with a background.
 */
const ChosenMark = ({ isChosen }: { readonly isChosen: boolean }) =>
  isChosen && <Check aria-hidden className="ms-auto" />

/**
 * The date and the deadline share one menu; `propertyId` decides which of the two is read and
 * written.
 */
interface QuickDatesProps {
  readonly task: ObjectRecord
  /** The id of the property for the date or the deadline. */
  readonly propertyId: string
  readonly today: string
}

/**
 * Offers a few days counted from `today` and an item that clears the value. Clearing is disabled
 * while the property has no value.
 */
const TaskDateQuickMenu = ({ task, propertyId, today }: QuickDatesProps) => {
  const current = parseDateValue(task.properties[propertyId])
  // Returns a handler for one day, so `set(day)` can be passed on without running yet. Null passes
  // through `day &&` unformatted and is written as null, which is how the property is cleared. For
  // a real day, `onDay` also gets the current value, so the new value is built from both and not
  // from the day alone.
  const set = (day: string | null) => () =>
    void setTaskProperty(task, propertyId, day && formatDateValue(onDay(current, day)))
  return (
    <>
      {quickDays(today).map(([label, day]) => (
        <MenuItem key={label} onSelect={set(day)}>
          {translate(label)}
        </MenuItem>
      ))}
      <MenuSeparator />
      <MenuItem disabled={!task.properties[propertyId]} onSelect={set(null)}>
        {translate("propertyList.clear")}
      </MenuItem>
    </>
  )
}

/**
 * Lists the statuses in two columns. Choosing one writes it directly, also when it is the current
 * one.
 */
const StatusItems = ({ task }: { readonly task: ObjectRecord }) => {
  const current = taskStatusOf(task)
  // A task without a status has null here, which isn't among `taskStatuses` and so is put in
  // front. It borrows the name "inbox" for its icon and its data attribute, and as the first item
  // it spans both columns.
  const items = ([null, ...taskStatuses] as readonly (TaskStatus | null)[]).map(status => {
    const Icon = statusIcons[status ?? "inbox"]
    return (
      <MenuItem
        key={status}
        {...chosenProps(status === current)}
        data-task-menu-status={status ?? "inbox"}
        className="first:col-span-2"
        onSelect={() => void setTaskStatus(task, status)}
      >
        <Icon aria-hidden />
        {statusLabel(status)}
        <ChosenMark isChosen={status === current} />
      </MenuItem>
    )
  })
  return (
    <div
      role="group"
      aria-label={translate("objects.taskStatus")}
      className="grid grid-cols-2 gap-x-1"
    >
      {items}
    </div>
  )
}

/**
 * There is no item for "no quadrant". Choosing the current quadrant again writes null instead, so
 * a second choice of the same item takes the quadrant away.
 */
const QuadrantItems = ({ task }: { readonly task: ObjectRecord }) => {
  const current = taskQuadrantOf(task)
  return (
    <div
      role="group"
      aria-label={translate("objects.taskQuadrant")}
      className="grid grid-cols-2 gap-x-1"
    >
      {taskQuadrants.map(quadrant => (
        <MenuItem
          key={quadrant}
          {...chosenProps(quadrant === current)}
          data-task-menu-quadrant={quadrant}
          className={classNames(
            "text-compact",
            quadrant === current &&
              "bg-secondary font-medium text-secondary-foreground shadow-selected",
          )}
          onSelect={() => void setTaskQuadrant(task, quadrant === current ? null : quadrant)}
        >
          <span
            className="mx-[3px] size-2.5 flex-none rounded-[3px]"
            style={{ background: quadrantColor(quadrant) }}
          />
          {quadrantLabel(quadrant)}
        </MenuItem>
      ))}
    </div>
  )
}

/**
 * With a null `value` the entry shows its label alone, without the hint at the end.
 */
interface SubProps {
  readonly label: string
  readonly value: string | null
  readonly children: ReactNode
}

const Sub = ({ label, value, children }: SubProps) => (
  <MenuSub>
    <MenuSubTrigger>
      <span className="flex-1">{label}</span>
      {value && <span className="row-hint max-w-36 truncate">{value}</span>}
    </MenuSubTrigger>
    <MenuSubContent className="min-w-48">{children}</MenuSubContent>
  </MenuSub>
)

/**
 * Offers no repetition, the presets, and a way to the full settings. Without a rule the first item
 * is ticked and no preset can be, since each comparison first checks that a rule exists.
 */
const RepeatItems = ({ task, today }: { readonly task: ObjectRecord; readonly today: string }) => {
  const rule = repeatRuleOf(task)
  // The presets are built from this day and also described with it. Both need the same day, or the
  // text of an item could differ from the rule that it sets.
  const day = plannedDayOf(task, today)
  return (
    <>
      <MenuItem {...chosenProps(!rule)} onSelect={() => void setTaskRepeat(task, null, today)}>
        {translate("tasks.noRepeat")}
        <ChosenMark isChosen={!rule} />
      </MenuItem>
      {repeatPresets(day).map(preset => (
        <MenuItem
          key={preset.id}
          {...chosenProps(rule !== null && sameInterval(preset.rule, rule))}
          onSelect={() =>
            void setTaskRepeat(task, { ...preset.rule, ...(rule && { basis: rule.basis }) }, today)
          }
        >
          {describeRepeat(preset.rule, day, false)}
          <ChosenMark isChosen={rule !== null && sameInterval(preset.rule, rule)} />
        </MenuItem>
      ))}
      <MenuSeparator />
      <MenuItem
        onSelect={() => {
          // Rules beyond the presets are set in the task itself: this names the repeat property of
          // the task first, then opens the task.
          openProperty(task.id, taskRepeatProperty.id)
          openObjectFromEvent(task.id)
        }}
      >
        {translate("tasks.repeatMore")}
      </MenuItem>
    </>
  )
}

interface TaskMenuProps {
  readonly task: ObjectRecord
  /**
   * The day that counts as today for the whole menu: for the quick days, the date hints, the
   * planned day and changes of the repeat rule.
   */
  readonly today: string
  /** The button that opens the menu. */
  readonly trigger: ReactNode
  /** Called instead of moving the task to the trash. */
  readonly onDelete?: (() => void) | undefined
  /**
   * Without this function the menu has no item for renaming.
   */
  readonly onRename?: (() => void) | undefined
}

/**
 * Puts the entries together from the current record. Skipping is offered only for a task that has
 * a repeat rule and isn't closed; it goes through `completeRepeatingTask` with true as the second
 * argument. Deleting calls `onDelete` if the list gave one and moves the task to the trash
 * otherwise. Skipping and the trash each report their failures to the user.
 */
const TaskMenuItems = ({ task, today, onDelete, onRename }: TaskMenuProps) => {
  const day = plannedDayOf(task, today)
  const rule = repeatRuleOf(task)
  // Text for the hint of a date entry. If the property holds no date that can be read, the empty
  // result is passed on and `Sub` leaves out the hint.
  const dateOf = (property: { readonly id: string }) => {
    const value = parseDateValue(task.properties[property.id])
    return value && taskDateLabel(value, today)
  }
  return (
    <>
      <MenuLabel>{translate("objects.taskStatus")}</MenuLabel>
      <StatusItems task={task} />
      <MenuSeparator />
      <MenuLabel>{translate("objects.taskQuadrant")}</MenuLabel>
      <QuadrantItems task={task} />
      <MenuSeparator />
      <Sub label={translate("objects.taskDate")} value={dateOf(taskDateProperty)}>
        <TaskDateQuickMenu task={task} propertyId={taskDateProperty.id} today={today} />
      </Sub>
      <Sub label={translate("objects.taskDeadline")} value={dateOf(taskDeadlineProperty)}>
        <TaskDateQuickMenu task={task} propertyId={taskDeadlineProperty.id} today={today} />
      </Sub>
      <Sub label={translate("objects.taskRepeat")} value={rule && describeRepeat(rule, day, false)}>
        <RepeatItems task={task} today={today} />
      </Sub>
      {rule && !isTaskClosed(task) && (
        <MenuItem
          data-task-skip=""
          onSelect={() => void completeRepeatingTask(task, true).catch(toastFailure)}
        >
          <CircleSlash2 aria-hidden />
          {translate("tasks.skipOnce")}
        </MenuItem>
      )}
      <MenuSeparator />
      <MenuItem onSelect={() => openObjectFromEvent(task.id)}>{translate("tasks.open")}</MenuItem>
      {onRename && (
        <MenuItem data-task-rename="" onSelect={onRename}>
          {translate("tasks.renameTask")}
        </MenuItem>
      )}
      <MenuItem onSelect={() => openInPanel(task.id)}>{translate("tasks.openRight")}</MenuItem>
      <MenuItem
        destructive
        onSelect={() =>
          onDelete ? onDelete() : void trashWithNotice(task.id).catch(showSaveFailure)
        }
      >
        {translate("tasks.delete")}
      </MenuItem>
    </>
  )
}

/**
 * Begins open because it is mounted only after the user has pressed the plain button. Without
 * `defaultOpen`, that press would only swap the buttons and a second one would be needed.
 */
const TaskMenu = (props: TaskMenuProps) => (
  <Menu defaultOpen>
    <MenuTrigger asChild>{props.trigger}</MenuTrigger>
    <MenuContent align="end" className="w-75">
      <TaskMenuItems {...props} />
    </MenuContent>
  </Menu>
)

/**
 * The menu button at the end of a row. With hundreds of rows, the menu itself is drawn only
 * when the button is pressed.
 */
export const TaskMenuButton = (props: Omit<TaskMenuProps, "trigger">) => {
  // Goes from false to true once and never back. After the menu closes, the row keeps the real
  // trigger, and the menu handles later presses itself.
  const [isPressed, setPressed] = useState(false)
  const label = translate("tasks.menu")
  // This button stands in until the first press. It has the label, class and icon of the trigger
  // below, so change them together, or the button will look different once pressed.
  // `aria-haspopup` is written by hand, as there is no menu around it yet.
  if (!isPressed) {
    return (
      <button
        type="button"
        aria-label={label}
        aria-haspopup="menu"
        className="task-more"
        onClick={() => setPressed(true)}
      >
        <Ellipsis aria-hidden />
      </button>
    )
  }
  const trigger = (
    <IconButton label={label} size="sm" className="task-more">
      <Ellipsis aria-hidden />
    </IconButton>
  )
  // `props` has no trigger, as the type leaves it out. The one made here completes what `TaskMenu`
  // needs.
  return <TaskMenu {...props} trigger={trigger} />
}
