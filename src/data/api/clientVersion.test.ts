/*
 * Checks the rules for version records, offered builds and the screen for outdated clients with
 * plain values, and the shell's progress through the shared store.
 */
import { expect, test } from "vitest"
import {
  clientVersionStore,
  isNewerBuild,
  outdatedStage,
  parseVersionRecord,
  setShellUpgradeState,
} from "./clientVersion.ts"

test.each([
  [
    { build: " 0813 ", commit: "ab", version: 2 },
    { build: 813, commit: "ab", version: "" },
  ],
  [{ build: 8.5 }, null],
  [{ build: "x" }, null],
  [{ build: 0 }, null],
  ["813", null],
])("the version record %j", (source, record) => {
  expect(parseVersionRecord(source)).toEqual(record)
})

test("a build is offered when it is newer than this one and than the one turned down", () => {
  const newer = (build: number, dismissed: number | null) =>
    isNewerBuild({ build, commit: "", version: "" }, 812, dismissed)
  // The build must exceed the larger of 812 and the one turned down, so 813 is no longer offered
  // once 813 was dismissed.
  expect([newer(812, null), newer(813, null), newer(813, 813), newer(814, 813)]).toEqual([
    false,
    true,
    false,
    true,
  ])
})

test("the shell's progress only moves on", () => {
  // The store starts without a state, which ranks below `checking`; an unknown state such as
  // `rebooting` changes nothing.
  const seen = ["checking", "waiting", "checking", "rebooting", "stopped", "waiting"].map(state => {
    setShellUpgradeState(state)
    return clientVersionStore.getState().shell
  })
  expect(seen).toEqual(["checking", "waiting", "waiting", "waiting", "stopped", "stopped"])
})

// Except on the web, a reported state outranks the elapsed time; 40,000 ms already belongs to the
// next stage.
test.each([
  ["web", "stopped", 0, "web"],
  ["ios", "waiting", 0, "downloading"],
  ["mac", null, 39_999, "upgrading"],
  ["mac", null, 40_000, "downloading"],
  ["android", null, 720_000, "steps"],
] as const)("outdated on %s, shell %s, after %i ms: %s", (platform, shell, elapsed, stage) => {
  expect(outdatedStage(platform, shell, elapsed)).toBe(stage)
})
