/*
 * Draws the graph's settings popover, and a hint on walking through the graph that is shown until
 * confirmed. Filters, sound and shape are read from preferences and written straight back, so they
 * need no props. Pace and the playing of the growth belong to the caller and go through its
 * callbacks. Filters are kept apart for each scope, while sound, growth, shape and pace are
 * offered in the global graph alone.
 */
import { Play, Settings2 } from "lucide-react"
import { type ReactNode, useState } from "react"
import {
  type GraphFilter,
  type GraphFilters,
  type GraphPace,
  type GraphShape,
  graphFiltersPref,
  graphShapePref,
  graphSoundPref,
  setGraphShape,
} from "#core/navigation/notes/viewPreferences.ts"
import { storedText } from "#data/prefs/localValues.ts"
import { currentPref, setPref, usePref } from "#data/prefs/preference.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { Button } from "#shared/controls/Button.tsx"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { Switch } from "#shared/controls/Switch.tsx"
import { GraphToolbarPopover } from "./GraphToolbarPopover.tsx"
import { loadDeepCanvas } from "./useLazyCanvas.ts"

type GraphScope = keyof GraphFilters

/**
 * Its keys also decide which filters get a switch and in which order, because filterNames is taken
 * from them; the Record type makes a filter without a label a type error.
 */
const filterLabels: Readonly<Record<keyof GraphFilter, MessageKey>> = {
  tags: "objectHeader.tags",
  blockRefs: "graphView.blockReferences",
  time: "graphView.journalAndTime",
}

const filterNames = Object.keys(filterLabels) as (keyof GraphFilter)[]

/**
 * Reads the preference at the time of the change, not from the render, and copies both levels:
 * switching off tags in "local" keeps the other local filters and everything under "global".
 */
const setGraphFilter = (scope: GraphScope, patch: Partial<GraphFilter>): void => {
  const filters = currentPref(graphFiltersPref)
  setPref(graphFiltersPref, { ...filters, [scope]: { ...filters[scope], ...patch } })
}

const graphShapeLabels: Readonly<Record<GraphShape, MessageKey>> = {
  classic: "graphView.shapeClassic",
  brain: "graphView.shapeBrain",
  "3d": "graphView.shape3d",
}

const paceLabels: Readonly<Record<GraphPace, MessageKey>> = {
  normal: "graphView.paceNormal",
  fast: "graphView.paceFast",
  ultrafast: "graphView.paceUltrafast",
}

/**
 * Translates on each call, so labels built during render can follow the language. The choices keep
 * the order of the keys, since none of them looks like an array index, not even "3d".
 */
const options = <Value extends string>(labels: Readonly<Record<Value, MessageKey>>) =>
  (Object.entries(labels) as [Value, MessageKey][]).map(([value, label]) => ({
    value,
    label: translate(label),
  }))

const SwitchRow = ({
  label,
  isOn,
  onChange,
}: {
  readonly label: MessageKey
  readonly isOn: boolean
  readonly onChange: (isOn: boolean) => void
}) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the switch inside is the control.
  <label className="flex min-h-8.5 items-center justify-between gap-4 touch:min-h-11">
    {translate(label)}
    <Switch checked={isOn} onCheckedChange={onChange} />
  </label>
)

/**
 * The visible label is hidden from screen readers because the control inside carries the same text
 * itself.
 */
const ChoiceRow = ({
  label,
  children,
}: {
  readonly label: string
  readonly children: ReactNode
}) => (
  <div className="grid gap-1.5 py-1.5">
    <span aria-hidden className="text-xs text-muted-foreground">
      {label}
    </span>
    {children}
  </div>
)

interface GraphSettingsPopoverProps {
  readonly host: HTMLElement | null
  readonly scope: GraphScope
  /** How many notes and links the graph shows, as text. */
  readonly count: string
  readonly pace: GraphPace
  readonly onPace: (pace: GraphPace) => void
  readonly canPlay: boolean
  readonly onPlay: () => void
}

export const GraphSettingsPopover = (props: GraphSettingsPopoverProps) => {
  const { host, scope, count, pace, onPace, canPlay, onPlay } = props
  const [settingsOpen, setSettingsOpen] = useState(false)
  // Only this scope's filters count for the badge: with tags off and the rest on, it shows 1.
  const filters = usePref(graphFiltersPref)[scope]
  const hasSound = usePref(graphSoundPref)
  const shape = usePref(graphShapePref)
  return (
    <GraphToolbarPopover
      host={host}
      label={translate("graphView.settings")}
      icon={Settings2}
      badge={filterNames.filter(name => !filters[name]).length}
      open={settingsOpen}
      onOpenChange={next => {
        setSettingsOpen(next)
        // Loads the deep graph, so that it appears as soon as its shape is chosen.
        if (next && scope === "global") void loadDeepCanvas().catch(() => {})
      }}
      className="w-68 py-2"
    >
      {filterNames.map(name => (
        <SwitchRow
          key={name}
          label={filterLabels[name]}
          isOn={filters[name]}
          onChange={isOn => setGraphFilter(scope, { [name]: isOn })}
        />
      ))}
      {scope === "global" && (
        <>
          <SwitchRow
            label="graphView.sound"
            isOn={hasSound}
            onChange={isOn => setPref(graphSoundPref, isOn)}
          />
          <div className="flex min-h-8.5 items-center justify-between gap-4">
            {translate("graphView.growth")}
            <Button
              size="sm"
              disabled={!canPlay}
              onClick={() => {
                // Closes first, so the popover doesn't cover the graph while it grows.
                setSettingsOpen(false)
                onPlay()
              }}
            >
              <Play aria-hidden />
              {translate("graphView.play")}
            </Button>
          </div>
          <ChoiceRow label={translate("graphView.shape")}>
            <SegmentedControl
              label={translate("graphView.shape")}
              value={shape}
              options={options(graphShapeLabels)}
              onChange={setGraphShape}
            />
          </ChoiceRow>
          <ChoiceRow label={translate("graphView.pace")}>
            <SegmentedControl
              label={translate("graphView.pace")}
              value={pace}
              options={options(paceLabels)}
              onChange={onPace}
            />
          </ChoiceRow>
        </>
      )}
      <p className="pt-1.5 pb-1 text-xs text-muted-foreground tabular-nums">{count}</p>
    </GraphToolbarPopover>
  )
}

/**
 * Common start of both storage keys. Changing it would show the hint again to everyone who has
 * confirmed it.
 */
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
 * Wanted means that storage could be read and holds no text yet. A failed read hides the hint,
 * since its confirmation might not be kept either.
 */
const isWanted = (kind: GraphScope): boolean => {
  const stored = brainWalkHintFlags[kind].tryRead()
  return stored.ok && !stored.text
}

/** Explains once how to walk through the graph. */
export const BrainWalkHint = ({ kind }: { readonly kind: GraphScope }) => {
  // The function form keeps storage from being read on every render.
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
          // Any non-empty text would do, because isWanted asks only whether something is stored.
          brainWalkHintFlags[kind].write("1")
          setOpen(false)
        }}
      >
        {translate("graphView.gotIt")}
      </Button>
    </div>
  )
}
