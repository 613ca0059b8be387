/*
 * Maps the application's paths to screens and builds the router from that table. An entry's
 * leadsTo names the path to go to instead, or gives null to stay and draw the entry's own screen;
 * its search picks the values taken from the address. The screens for days and notes are imported
 * directly, the others only through lazy wrappers.
 */
import { lazyComponent, lazyRoute } from "#core/navigation/dialogs/lazyComponents.tsx"
import { objectPath } from "#core/navigation/links/linkForms.ts"
import {
  createRouter,
  type Route,
  type Router,
  type RouteTable,
} from "#core/navigation/routes/createRouter.ts"
import {
  legacyObjectsSearch,
  parseNotesSearch,
  type placeNames,
  searchQuery,
} from "#core/navigation/routes/routes.ts"
import { isDayString } from "#model/dates/dayMath.ts"
import { LoadingView } from "#shared/controls/Placeholders.tsx"
import { DayScreen, TodayScreen } from "#tasks/journal/JournalDayScreen.tsx"
import { noteRoute, ObjectScreen } from "../frame/ObjectScreen.tsx"

const toJournal = { leadsTo: () => "/journal" } satisfies Route

/**
 * The screen comes after the spread, so it wins over one that noteRoute may bring.
 */
const note: Route = { ...noteRoute, screen: ObjectScreen }

/**
 * The second half of the type demands an entry for each key of placeNames, so a place without a
 * route doesn't compile.
 */
const places: RouteTable & Readonly<Record<keyof typeof placeNames, Route>> = {
  "/": toJournal,
  "/journal": { screen: TodayScreen },
  "/journal/$date": {
    // A valid day gives null and is drawn by DayScreen; /journal/abc leads to /journal.
    leadsTo: ({ params: { date = "" } }) => (isDayString(date) ? null : "/journal"),
    screen: DayScreen,
  },
  "/calendar": toJournal,
  "/graph": {
    screen: lazyComponent(
      async () => (await import("#graph/view/GraphView.tsx")).GraphScreen,
      <LoadingView />,
      { onDemand: true },
    ),
  },
  "/health-check": {
    screen: lazyRoute(() => import("#health/HealthCheckPage.tsx"), "HealthCheckPage"),
  },
  "/trash": {
    screen: lazyRoute(() => import("#collections/trash/TrashScreen.tsx"), "TrashScreen"),
  },
  "/pending": {
    screen: lazyRoute(() => import("#history/PendingPage.tsx"), "PendingPage"),
  },
  "/templates": {
    screen: lazyRoute(() => import("#objects/templates/TemplatesPage.tsx"), "TemplatesPage"),
  },
  "/shortcuts": {
    screen: lazyRoute(() => import("#settings/shortcuts/ShortcutsPage.tsx"), "ShortcutsPage"),
  },
  "/changelog": {
    screen: lazyRoute(() => import("../changelog/ChangelogPage.tsx"), "ChangelogPage"),
  },
  "/tasks": {
    // Has no default, unlike the searches below: without it in the address, the value stays
    // undefined.
    search: ({ s }) => ({ s }),
    screen: lazyRoute(() => import("#tasks/page/TasksPage.tsx"), "TasksPage"),
  },
  "/search": {
    search: ({ q = "" }) => ({ q }),
    screen: lazyRoute(() => import("#collections/search/SearchPage.tsx"), "SearchPage"),
  },
  "/path": {
    search: ({ p = "" }) => ({ p }),
    screen: lazyRoute(() => import("#objects/path/PathPage.tsx"), "PathPage"),
  },
  "/o/$objectId": note,
  "/o/$objectId/b/$blockId": note,
  "/o/$objectId/z/$zoomId": note,
  "/notes": {
    search: parseNotesSearch,
    screen: lazyRoute(() => import("#collections/notesPage/NotesPage.tsx"), "NotesPage"),
  },
  "/objects": {
    // Translates the old search values and carries them along, so older links keep their filters.
    leadsTo: ({ search }) => `/notes${searchQuery({ ...legacyObjectsSearch({ ...search }) })}`,
  },
  "/p/$objectId": { leadsTo: ({ params }) => objectPath(params.objectId ?? "") },
  "/p/$objectId/b/$blockId": {
    // Hands on the block too, so the link still leads to it and not just to its note.
    leadsTo: ({ params }) => objectPath(params.objectId ?? "", params.blockId),
  },
  "/pages": { leadsTo: () => "/notes" },
  $: toJournal,
}

export const createAppRouter = (): Router => createRouter(places)
