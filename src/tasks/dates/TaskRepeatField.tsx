/** The repeat rule of a task, as a field of its own and as a part of the date picker. */
import { ChevronLeft, ChevronRight, Repeat } from "lucide-react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { useToday } from "#model/dates/useToday.ts"
import { translate } from "#model/i18n/translate.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { describeRepeat } from "#model/tasks/repeatText.ts"
import { taskDateOf } from "#model/tasks/taskModel.ts"
import { EmptyValue, valueClass } from "#objects/properties/PropertyGrid.tsx"
import { Popover, PopoverContent, PopoverTrigger } from "#shared/controls/Popover.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { repeatRuleOf } from "../log/taskLog.ts"

/**
 * Both the pane and the popover below render this one component. Its code is fetched through a
 * dynamic import, and the empty block stands in with a fixed height meanwhile, so the surrounding
 * box doesn't start out flat.
 */
const RepeatEditor = lazyComponentKeepLoaded(
  async () => (await import("./RepeatEditor.tsx")).RepeatEditor,
  <div className="h-40" />,
)

interface TaskProps {
  readonly task: ObjectRecord
}

interface TaskRepeatRowProps extends TaskProps {
  /**
   * The day that the rule is worded against. The caller supplies it, as the row doesn't read a
   * date from the task itself.
   */
  readonly day: string
  readonly onOpen: () => void
}

/** Leads from the date to the repeat rule. */
export const TaskRepeatRow = ({ task, day, onOpen }: TaskRepeatRowProps) => {
  const rule = repeatRuleOf(task)
  return (
    <button
      type="button"
      data-task-repeat-row=""
      className="menu-row w-full hover:bg-accent"
      onClick={onOpen}
    >
      <Repeat aria-hidden />
      {translate("objects.taskRepeat")}
      <span className={classNames("ms-auto truncate", !rule && "text-muted-foreground")}>
        {rule ? describeRepeat(rule, day) : translate("tasks.noRepeat")}
      </span>
      <ChevronRight aria-hidden />
    </button>
  )
}

interface TaskRepeatPaneProps extends TaskProps {
  /** What one comes back to. */
  readonly label: string
  readonly onBack: () => void
}

/**
 * Counterpart of the row above. Neither holds state about which of the two is on screen: they just
 * report clicks through onOpen and onBack, and the caller has to swap them.
 */
export const TaskRepeatPane = ({ task, label, onBack }: TaskRepeatPaneProps) => (
  <div className="grid gap-1">
    <button type="button" className="menu-row w-full font-medium hover:bg-accent" onClick={onBack}>
      <ChevronLeft aria-hidden />
      {label}
    </button>
    <RepeatEditor task={task} />
  </div>
)

export const TaskRepeatField = ({ object }: { readonly object: ObjectRecord }) => {
  const today = useToday()
  const rule = repeatRuleOf(object)
  // A task without a date has its rule worded as if it began today. Without a rule this stays
  // falsy, which selects the empty hint in the button.
  const text = rule && describeRepeat(rule, taskDateOf(object)?.day ?? today)
  // Names the popover and begins the button's accessible name. An aria-label replaces the content
  // of a button for screen readers, so the rule's text has to be repeated there.
  const label = translate("objects.taskRepeat")
  return (
    <Popover>
      <PopoverTrigger asChild>
        <button
          type="button"
          aria-label={text ? `${label} ${text}` : label}
          data-repeat-field=""
          data-empty={rule ? undefined : ""}
          className={`${valueClass} hover:bg-accent`}
        >
          {text ? (
            <>
              <Repeat aria-hidden className="text-repeat" />
              {text}
            </>
          ) : (
            <EmptyValue hint={translate("tasks.repeatCustom").replace("…", "")} />
          )}
        </button>
      </PopoverTrigger>
      <PopoverContent label={label} className="w-75 p-2">
        <RepeatEditor task={object} />
      </PopoverContent>
    </Popover>
  )
}
