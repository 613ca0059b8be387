/**
 * The built-in classes and how their objects behave everywhere else: where they are listed, offered,
 * drawn and merged. The ids are stored user data.
 */

/** The ids of the built-in classes, in the order in which lists of classes begin. */
export const classIds = {
  concept: "bf4915cd-7ef1-486a-871b-9676afae9082",
  idea: "1fafd819-5056-45a2-8cb3-9a5b69e445b6",
  page: "RootPage",
  book: "5d1f0c6e-7b1a-4c5e-9a43-2f8b6e0d4a11",
  movie: "a3e2b7d4-0c59-4f8e-b6a1-71d9c2e5f322",
  person: "c84f9a10-3e6d-4b27-8f05-9d2a7c1b6e33",
  article: "00f1823a-abd7-4da4-962f-67e3d7772377",
  dailyNote: "RootDailyNote",
  period: "6e0b4d7f-1a3c-4e52-97d0-fb8c2a6e9530",
  okr: "be5092d4-6f81-4da7-ac25-40d17f9dbe85",
  task: "RootTask",
  database: "RootQuery",
  tag: "RootTag",
  template: "RootBlocksTemplate",
} as const

export type BuiltinClassId = (typeof classIds)[keyof typeof classIds]

export const builtinClassIds: readonly BuiltinClassId[] = Object.values(classIds)

export const isBuiltinClassId = (id: string): id is BuiltinClassId =>
  (builtinClassIds as readonly string[]).includes(id)

/** Notes and links from before 22 December 2026 can have these classes in place of the period class. */
export const legacyPeriodClassIds = {
  week: "7a1c5e90-2b4d-4f63-a8e1-0c9d3b5f7a41",
  month: "8b2d6fa1-3c5e-4a74-b9f2-1dae4c6a8b52",
  quarter: "9c3e70b2-4d6f-4b85-8a03-2ebf5d7b9c63",
  year: "ad4f81c3-5e70-4c96-9b14-3fc06e8cad74",
} as const

/** The classes that have one note for each day or period, with the property that says which. */
export const datedKeys: ReadonlyMap<string, "date" | "period"> = new Map([
  [classIds.dailyNote, "date"],
  [classIds.period, "period"],
])

/** Abilities that custom classes have as well. */
interface CommonCaps {
  /** Blocks convert to these classes, and they are offered as targets of object properties. */
  readonly writing: boolean
  /** The objects have a notes body. */
  readonly note: boolean
  /** The objects have the `agency` and `reference` parts as well. */
  readonly parts: boolean
  /** What an object merges with: any object of a writing class, its own class, or nothing. */
  readonly merge: "writing" | "sameType" | null
  /** When the objects show in the knowledge graph. */
  readonly graph: "always" | "timeToggle" | "tagsToggle" | "never"
  /** The link picker offers the objects. */
  readonly superLink: boolean
  /** The objects count as activity of a journal day. */
  readonly dayActivity: boolean
  /** A link from one of the objects' properties shows as a backlink. */
  readonly backlink: boolean
  readonly notesPage: "listed" | "whenFiltered" | "hidden"
}

interface ClassCaps extends CommonCaps {
  /** The place in the new-note form; `moreIfYear` only for a title that is a year. */
  readonly createMenu: "direct" | "more" | "moreIfYear" | null
  /** Shown among the object types of the settings. */
  readonly settings: boolean
  readonly sidebarPinned: boolean
  /** Order in the notes page's class list. */
  readonly listed: number | null
  readonly sidebar: number | null
  /** Order among the classes that an any-class object property may point at. */
  readonly taskContext: number | null
}

const customClassCaps: CommonCaps = {
  writing: false,
  note: true,
  parts: true,
  merge: null,
  graph: "always",
  superLink: true,
  dayActivity: true,
  backlink: true,
  notesPage: "listed",
}

const builtin = (differences: Partial<ClassCaps>): ClassCaps => ({
  ...customClassCaps,
  createMenu: null,
  settings: true,
  sidebarPinned: false,
  listed: null,
  sidebar: null,
  taskContext: null,
  ...differences,
})

const capsTable: Readonly<Record<BuiltinClassId, ClassCaps>> = {
  [classIds.concept]: builtin({
    writing: true,
    merge: "writing",
    createMenu: "direct",
    sidebarPinned: true,
    listed: 1,
    sidebar: 1,
    taskContext: 1,
  }),
  [classIds.idea]: builtin({
    writing: true,
    merge: "writing",
    createMenu: "direct",
    sidebarPinned: true,
    listed: 2,
    sidebar: 2,
    taskContext: 2,
  }),
  [classIds.page]: builtin({
    writing: true,
    merge: "writing",
    createMenu: "more",
    listed: 6,
    sidebar: 6,
    taskContext: 3,
  }),
  [classIds.book]: builtin({
    writing: true,
    merge: "writing",
    createMenu: "more",
    listed: 7,
    sidebar: 7,
    taskContext: 4,
  }),
  [classIds.movie]: builtin({
    writing: true,
    merge: "writing",
    createMenu: "more",
    listed: 8,
    sidebar: 8,
    taskContext: 5,
  }),
  [classIds.person]: builtin({
    writing: true,
    merge: "writing",
    createMenu: "more",
    listed: 9,
    sidebar: 9,
    taskContext: 6,
  }),
  [classIds.article]: builtin({ listed: 10, sidebar: 10, taskContext: 7 }),
  [classIds.dailyNote]: builtin({
    parts: false,
    graph: "timeToggle",
    dayActivity: false,
    listed: 3,
    sidebar: 3,
    taskContext: 10,
  }),
  [classIds.period]: builtin({
    parts: false,
    graph: "timeToggle",
    createMenu: "moreIfYear",
    listed: 4,
    sidebar: 4,
    taskContext: 9,
  }),
  [classIds.okr]: builtin({
    parts: false,
    createMenu: "more",
    listed: 5,
    sidebar: 5,
    taskContext: 8,
  }),
  [classIds.task]: builtin({
    parts: false,
    merge: "sameType",
    graph: "timeToggle",
    dayActivity: false,
    backlink: false,
    notesPage: "whenFiltered",
    listed: 11,
  }),
  [classIds.database]: builtin({ note: false, parts: false, notesPage: "hidden", sidebar: 11 }),
  [classIds.tag]: builtin({
    note: false,
    parts: false,
    merge: "sameType",
    graph: "tagsToggle",
    superLink: false,
    notesPage: "hidden",
    sidebar: 12,
  }),
  [classIds.template]: builtin({
    note: false,
    parts: false,
    graph: "never",
    superLink: false,
    dayActivity: false,
    notesPage: "hidden",
    settings: false,
  }),
}

const capsById: ReadonlyMap<string, ClassCaps> = new Map(Object.entries(capsTable))

export const classCapsOf = (classId: string): ClassCaps | undefined => capsById.get(classId)

const classesWith = (test: (caps: ClassCaps) => boolean): readonly BuiltinClassId[] =>
  builtinClassIds.filter(id => test(capsTable[id]))

export const classesOrderedBy = (
  field: "listed" | "sidebar" | "taskContext",
): readonly BuiltinClassId[] =>
  classesWith(caps => caps[field] !== null).toSorted(
    (a, b) => capsTable[a][field]! - capsTable[b][field]!,
  )

export const classesInCreateMenu = (
  place: NonNullable<ClassCaps["createMenu"]>,
): readonly BuiltinClassId[] => classesWith(caps => caps.createMenu === place)

/** The classes that blocks convert to. */
export const writingClasses = classesWith(caps => caps.writing)
export const settingsClasses = classesWith(caps => caps.settings)
export const pinnedClasses = classesWith(caps => caps.sidebarPinned)

const capsOf = (classId: string): CommonCaps => capsById.get(classId) ?? customClassCaps

export const mergeRuleOf = (classId: string) => capsOf(classId).merge
export const graphModeOf = (classId: string) => capsOf(classId).graph
export const isOfferedAsLink = (classId: string) => capsOf(classId).superLink
export const countsAsActivity = (classId: string) => capsOf(classId).dayActivity
export const givesBacklinks = (classId: string) => capsOf(classId).backlink
export const notesPageOf = (classId: string) => capsOf(classId).notesPage
