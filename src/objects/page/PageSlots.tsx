/** The places on a note's page into which the rest of the application puts its sections. */
import { type ComponentType, createElement, type ReactNode } from "react"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"

/** What a place tells its sections. */
interface PlaceArgs {
  /** Above the header, or above the path to the block that is zoomed into. */
  readonly navigation: {
    readonly objectId: string
    readonly main: boolean
    readonly day?: string | undefined
  }
  readonly aboveBody: { readonly objectId: string }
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

export type PagePlace = keyof PlaceArgs

export interface PageSlotContext {
  readonly classId?: string | undefined
  /** The day of a daily note. */
  readonly day?: string | undefined
  readonly zoom: boolean
  /** The object lies in the trash. */
  readonly readonly: boolean
}

interface PageSlotSpec<Place extends PagePlace, Props> {
  readonly place: Place
  readonly order: number
  readonly inZoom?: boolean
  readonly when: (context: PageSlotContext) => boolean
  readonly props: (args: PlaceArgs[Place]) => Props
  /** Whose state the section holds: for another object it begins anew. */
  readonly belongsTo?: (args: PlaceArgs[Place]) => string
}

const slot = <Place extends PagePlace, Props extends object>(spec: PageSlotSpec<Place, Props>) =>
  spec

const always = () => true
const onDay = ({ day }: PageSlotContext) => day !== undefined
const ofClass = (classId: string) => (context: PageSlotContext) => context.classId === classId
const shownObject = ({ objectId }: { readonly objectId: string }) => objectId

/** In the height of the title's first line. */
const taskCheckboxLook = "mt-2 size-6 rounded-md border-[2.5px]"

const pageSlotTable = {
  trashBanner: slot({
    place: "navigation",
    order: 0,
    inZoom: true,
    when: always,
    props: ({ objectId, main }) => ({ objectId, main }),
  }),
  timeNav: slot({
    place: "navigation",
    order: 1,
    when: onDay,
    props: ({ day = "" }) => ({ date: day }),
  }),
  taggedObjects: slot({
    place: "aboveBody",
    order: 0,
    when: ofClass(classIds.tag),
    props: ({ objectId }) => ({ tagId: objectId }),
    belongsTo: shownObject,
  }),
  dayTasks: slot({ place: "day", order: 0, when: onDay, props: ({ date }) => ({ date }) }),
  wengu: slot({ place: "day", order: 1, when: onDay, props: ({ date }) => ({ date }) }),
  templateHint: slot({
    place: "belowBody",
    order: 0,
    when: always,
    props: ({ pane, objectId }) => ({ pane, objectId }),
    belongsTo: shownObject,
  }),
  databaseView: slot({
    place: "belowBody",
    order: 1,
    when: ofClass(classIds.database),
    props: ({ objectId }) => ({ objectId }),
    belongsTo: shownObject,
  }),
  backlinks: slot({
    place: "bottom",
    order: 0,
    when: always,
    props: ({ pane, objectId, day }) => ({ objectId, day, host: pane }),
    belongsTo: shownObject,
  }),
  taskCheckbox: slot({
    place: "titleLeading",
    order: 0,
    when: ({ classId, readonly }) => classId === classIds.task && !readonly,
    props: ({ object }) => ({ task: object, className: taskCheckboxLook }),
  }),
  templateBanner: slot({
    place: "banners",
    order: 0,
    when: ofClass(classIds.template),
    props: ({ object }) => ({ object }),
  }),
  mergeCandidate: slot({
    place: "banners",
    order: 1,
    when: always,
    props: ({ object }) => ({ object }),
  }),
  databaseSource: slot({
    place: "propertyRows",
    order: 0,
    when: ofClass(classIds.database),
    props: ({ object }) => ({ object }),
  }),
}

type PageSlotId = keyof typeof pageSlotTable

/** What fills the places; those without a section stay empty. */
type PageSections = {
  readonly [Id in PageSlotId]?: ComponentType<ReturnType<(typeof pageSlotTable)[Id]["props"]>>
}

const slotIds = Object.keys(pageSlotTable) as PageSlotId[]

type AnySlot = PageSlotSpec<PagePlace, object>

const specOf = (id: PageSlotId) => pageSlotTable[id] as unknown as AnySlot

export const pageSlotsAt = (place: PagePlace, context: PageSlotContext): PageSlotId[] =>
  slotIds
    .filter(id => {
      const { place: own, inZoom, when } = specOf(id)
      return own === place && (!context.zoom || inZoom) && when(context)
    })
    .sort((a, b) => specOf(a).order - specOf(b).order)

let sections: PageSections = {}

/** For start-up, once, before the first page is drawn. */
export const registerPageSlots = (filled: PageSections): void => {
  sections = filled
}

export const renderPageSlots = <Place extends PagePlace>(
  place: Place,
  context: PageSlotContext,
  args: PlaceArgs[Place],
): ReactNode[] =>
  pageSlotsAt(place, context).flatMap(id => {
    const Section = sections[id] as ComponentType<object> | undefined
    if (!Section) return []
    const { props, belongsTo } = specOf(id) as unknown as PageSlotSpec<Place, object>
    const key = belongsTo ? `${id}:${belongsTo(args)}` : id
    return [createElement(Section, { key, ...props(args) })]
  })
