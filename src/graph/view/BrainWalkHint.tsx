/*
 * Shows a small note on how to walk through the graph until the reader confirms it. The
 * confirmation is stored under a separate key for each scope, so closing the hint in the global
 * graph leaves the local one due.
 */
import { useState } from "react"
import { storedText } from "#data/prefs/localValues.ts"
import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import type { GraphScope } from "./GraphSettingsPopover.tsx"

const key = "plenk-os:hint:brain-walk"

const brainWalkHintFlags = {
  global: storedText(`${key}:global`),
  local: storedText(`${key}:local`),
} as const

const texts = {
  global: "graphView.brainWalkGlobalHint",
  local: "graphView.brainWalkLocalHint",
} as const

/**
 * A failed read counts as not wanted, so without readable storage the hint stays away instead of
 * coming back on every visit.
 */
const isWanted = (kind: GraphScope): boolean => {
  const stored = brainWalkHintFlags[kind].tryRead()
  return stored.ok && !stored.text
}

/** Says once how one walks through the graph. */
export const BrainWalkHint = ({ kind }: { readonly kind: GraphScope }) => {
  // Read once on mount; a later change of kind doesn't check again.
  const [isOpen, setOpen] = useState(() => isWanted(kind))
  if (!isOpen) return null
  return (
    <div
      role="note"
      data-brain-walk-hint=""
      className="fade-in grid max-w-72 gap-1 rounded-xl bg-popover p-3.5 text-compact text-popover-foreground shadow-raised"
    >
      <p className="font-medium">{translate("graphView.brainWalkTitle")}</p>
      <p className="text-muted-foreground">{translate(texts[kind])}</p>
      <Button
        size="sm"
        className="mt-1.5 justify-self-start"
        onClick={() => {
          brainWalkHintFlags[kind].write("1")
          setOpen(false)
        }}
      >
        {translate("graphView.gotIt")}
      </Button>
    </div>
  )
}
