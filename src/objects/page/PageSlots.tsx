/** Positions on a note's page that are filled by other parts of the application. */
import { type ComponentType, createElement, type ReactNode } from "react"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"

/** The values that each position passes to its section. */
interface PageSlotArgs {
  /** Above the header, or above the path when the page is zoomed into a block. */
  readonly navigation: {
    readonly objectId: string
    readonly main: boolean
    readonly day?: string | undefined
  }
  readonly aboveBody: { readonly pane: string; readonly objectId: string }
  readonly day: { readonly date: string }
  readonly belowBody: { readonly pane: string; readonly objectId: string }
  readonly bottom: {
    readonly pane: string
    readonly objectId: string
    readonly day?: string | undefined
  }
  /** Before the title. */
  readonly titleLeading: { readonly object: ObjectRecord }
  /** Under the title. */
  readonly banners: { readonly object: ObjectRecord }
  readonly propertyRows: { readonly object: ObjectRecord }
}

export type PagePosition = keyof PageSlotArgs

export interface PageSlotContext {
  readonly classId?: string | undefined
  /** The date of a daily note. */
  readonly day?: string | undefined
  readonly zoom: boolean
  /** Whether the object is in the trash. */
  readonly readonly: boolean
}

interface PageSlotSpec<Position extends PagePosition, Props> {
  readonly position: Position
  readonly order: number
  readonly inZoom?: boolean
  readonly when: (context: PageSlotContext) => boolean
  readonly props: (args: PageSlotArgs[Position]) => Props
  /**
   * Names the object to which the section's state belongs. The state is reset when that changes.
   */
  readonly belongsTo?: (args: PageSlotArgs[Position]) => string
}

const slot = <Position extends PagePosition, Props extends object>(
  spec: PageSlotSpec<Position, Props>,
) => spec

const always = () => true
const onDay = ({ day }: PageSlotContext) => day !== undefined
const ofClass = (classId: string) => (context: PageSlotContext) => context.classId === classId
const shownObject = ({ objectId }: { readonly objectId: string }) => objectId

/** Centres the checkbox on the first line of the title. */
const taskCheckboxLook = "mt-2 size-6 rounded-md border-[2.5px]"

const pageSlotTable = {
  trashBanner: slot({
    position: "navigation",
    order: 0,
    inZoom: true,
    when: always,
    props: ({ objectId, main }) => ({ objectId, main }),
  }),
  timeNav: slot({
    position: "navigation",
    order: 1,
    when: onDay,
    props: ({ day = "" }) => ({ date: day }),
  }),
  taggedObjects: slot({
    position: "aboveBody",
    order: 0,
    when: ofClass(classIds.tag),
    props: ({ pane, objectId }) => ({ tagId: objectId, host: pane }),
    belongsTo: shownObject,
  }),
  dayTasks: slot({ position: "day", order: 0, when: onDay, props: ({ date }) => ({ date }) }),
  wengu: slot({ position: "day", order: 1, when: onDay, props: ({ date }) => ({ date }) }),
  templateHint: slot({
    position: "belowBody",
    order: 0,
    when: always,
    props: ({ pane, objectId }) => ({ pane, objectId }),
    belongsTo: shownObject,
  }),
  databaseView: slot({
    position: "belowBody",
    order: 1,
    when: ofClass(classIds.database),
    props: ({ pane, objectId }) => ({ objectId, host: pane }),
    belongsTo: shownObject,
  }),
  backlinks: slot({
    position: "bottom",
    order: 0,
    when: always,
    props: ({ pane, objectId, day }) => ({ objectId, day, host: pane }),
    belongsTo: shownObject,
  }),
  taskCheckbox: slot({
    position: "titleLeading",
    order: 0,
    when: ({ classId, readonly }) => classId === classIds.task && !readonly,
    props: ({ object }) => ({ task: object, className: taskCheckboxLook, isTabStop: true }),
  }),
  templateBanner: slot({
    position: "banners",
    order: 0,
    when: ofClass(classIds.template),
    props: ({ object }) => ({ object }),
  }),
  mergeCandidate: slot({
    position: "banners",
    order: 1,
    when: always,
    props: ({ object }) => ({ object }),
  }),
  databaseSource: slot({
    position: "propertyRows",
    order: 0,
    when: ofClass(classIds.database),
    props: ({ object }) => ({ object }),
  }),
}

type PageSlotId = keyof typeof pageSlotTable

/** The components for the positions. Positions without one stay empty. */
type PageSections = {
  readonly [Id in PageSlotId]?: ComponentType<ReturnType<(typeof pageSlotTable)[Id]["props"]>>
}

const slotIds = Object.keys(pageSlotTable) as PageSlotId[]

type AnySlot = PageSlotSpec<PagePosition, object>

const specOf = (id: PageSlotId) => pageSlotTable[id] as unknown as AnySlot

export const pageSlotsAt = (position: PagePosition, context: PageSlotContext): PageSlotId[] =>
  slotIds
    .filter(id => {
      const { position: own, inZoom, when } = specOf(id)
      return own === position && (!context.zoom || inZoom) && when(context)
    })
    .sort((a, b) => specOf(a).order - specOf(b).order)

let sections: PageSections = {}

/** Called once by start-up, before the first page is drawn. */
export const registerPageSlots = (filled: PageSections): void => {
  sections = filled
}

export const renderPageSlots = <Position extends PagePosition>(
  position: Position,
  context: PageSlotContext,
  args: PageSlotArgs[Position],
): ReactNode[] =>
  pageSlotsAt(position, context).flatMap(id => {
    const Section = sections[id] as ComponentType<object> | undefined
    if (!Section) return []
    const { props, belongsTo } = specOf(id) as unknown as PageSlotSpec<Position, object>
    const key = belongsTo ? `${id}:${belongsTo(args)}` : id
    return [createElement(Section, { key, ...props(args) })]
  })

interface DayCardsProps {
  readonly context: PageSlotContext
  readonly date: string
}

/** Cards about a day beside its text: next to each other if there is space. */
export const DayCards = ({ context, date }: DayCardsProps) => (
  <div className="day-cards">{renderPageSlots("day", context, { date })}</div>
)
