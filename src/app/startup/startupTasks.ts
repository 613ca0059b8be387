import type { StartupTask } from "./taskRunner.ts"

const rows = <const Name extends string>(
  place: Omit<StartupTask, "name">,
  names: readonly Name[],
): readonly (StartupTask & { readonly name: Name })[] => names.map(name => ({ name, ...place }))

const abort = { failure: "abort" } as const
const entry = { ...abort, profiles: ["gate", "editor"], phase: "entry" } as const
const boot = { ...abort, profiles: ["gate"], phase: "boot" } as const
const beforeOpen = { ...abort, profiles: ["editor"], phase: "beforeOpen" } as const
const open = { ...abort, profiles: ["editor"], phase: "open", wait: true } as const
const firstNote = {
  ...abort,
  profiles: ["editor"],
  phase: "firstNote",
  after: ["open-db"],
} as const
const mount = { ...abort, profiles: ["editor"], phase: "mount" } as const

/**
 * Everything that happens once at the start, in this order. Only `main.ts` is earlier: it asks the
 * server who is signed in and opens the database, while the code of these steps is still being read.
 */
export const startupTasks = [
  // Before the server is asked who is signed in, and before anything is drawn.
  ...rows(entry, [
    "module-effects",
    "language",
    "time-zone",
    "account-check",
    "report-listeners",
    "theme",
    "reading-font-cache",
    "install-prompt",
    "ui-root",
    "outdated-dialog",
    "system-emoji",
  ]),

  // For pages that can't open the notes; the start-up ends here.
  ...rows(boot, ["gate-tell-shell", "gate-outdated-flag"]),
  ...rows({ ...boot, after: ["ui-root"] }, ["gate-render"]),
  ...rows({ ...boot, after: ["gate-render"] }, ["gate-booted"]),
  ...rows(boot, ["boot-report-soon", "gate-analytics", "boot-analytics-soon"]),

  ...rows(beforeOpen, [
    "editor-page",
    "hand-off",
    "version-check",
    "offline",
    "tell-opening",
    "report-user",
    "block-touch",
    "install-nudge",
    "task-rows",
    "route-events",
    "block-leave-events",
  ]),

  // The router knows which note the address names.
  ...rows(open, ["router-load"]),
  ...rows({ ...open, after: ["router-load"] }, ["open-db"]),

  // When the first note is shown.
  ...rows({ ...firstNote, step: "first-note" }, ["report-space", "report-load", "preload-later"]),
  ...rows({ ...firstNote, step: "analytics" }, ["analytics-start", "analytics-load"]),
  ...rows({ ...firstNote, step: "shell" }, ["shell-hook", "desktop-navigation"]),
  ...rows({ ...firstNote, step: "shell", after: ["shell-hook"] }, ["shell-bridge"]),
  ...rows({ ...firstNote, step: "cloud-watch" }, [
    "remote-changes",
    "task-log-watch",
    "user-themes-watch",
    "reading-font-watch",
    "ai-related-watch",
    "collapse-sync",
    "sync-status",
    "official-templates",
    "template-bodies",
    "exports",
    "imports",
    "body-usage",
  ]),
  ...rows({ ...firstNote, failure: "isolated", wait: true }, ["account-prefs"]),
  ...rows(firstNote, ["asset-uploads"]),
  ...rows({ ...firstNote, wait: true, step: "settings-read" }, [
    "task-log-load",
    "user-themes-load",
    "reading-font-load",
    "ai-related-load",
  ]),
  ...rows({ ...firstNote, wait: true }, ["guides"]),

  // At the same time as the opening, once the router has begun to load.
  ...rows(mount, ["report-fallback"]),
  ...rows({ ...mount, after: ["router-load"] }, ["editor-render"]),
  ...rows({ ...mount, after: ["editor-render"] }, ["editor-booted"]),
]

export type StartupTaskName = (typeof startupTasks)[number]["name"]
