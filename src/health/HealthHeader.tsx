/*
 * Shows the health score as a ring, a summary and a grid of buttons, one for each scored item.
 * Ring draws the items as arcs whose lengths follow their weights, while the summary adds up two
 * groups of items and names the structure item that lacks the most points. The component keeps no
 * state: the selected list comes from the parent, and a click on a button reports the matching
 * list through onSelect. Scores stay unrounded in the calculations and are shortened only for
 * display.
 */
import { formatNumber, translate } from "#model/i18n/translate.ts"
import { classNames } from "#shared/lib/classNames.ts"
import type { HealthList, HealthReport } from "./healthReport.ts"
import {
  type HealthItem,
  healthItemNames,
  healthItems,
  scaleItems,
  structureItems,
  toTenth,
} from "./healthScores.ts"

/** The list of notes that explains each score. */
const listOfItem: Readonly<Partial<Record<HealthItem, HealthList>>> = {
  accumulation: "empty",
  tags: "tagsUsedOnce",
  connected: "isolated",
  solid: "singleLink",
  classified: "untagged",
  reachable: "deadEnds",
  reciprocal: "deadEnds",
}

/**
 * Judges the score by its share of the weight. With a weight of 20, 20 is good, 12 up to just
 * below 20 is a warning, and less than 12 is bad.
 */
const colorOf = (name: HealthItem, score: number): string => {
  const { weight } = healthItems[name]
  const status = score >= weight ? "good" : score >= weight * 0.6 ? "warn" : "bad"
  return `var(--health-${status})`
}

const itemLabel = (name: HealthItem): string => translate(`healthCheck.items.${name}`)

const tenth = (value: number): string => formatNumber(toTenth(value))

/**
 * With a stroke of 14 the ring reaches 99 units from the centre, which fits into the 110 that the
 * viewBox leaves on each side.
 */
const radius = 92
/**
 * The circumference, about 578 units. The dashes of the arcs are measured along it.
 */
const length = 2 * Math.PI * radius
/**
 * Taken off the end of an arc, so that neighbouring arcs don't touch.
 */
const gap = 3

/**
 * Each arc is a full circle with a single visible dash, turned by a quarter so that the first one
 * starts at the top.
 */
const Ring = ({ report }: { readonly report: HealthReport }) => {
  let before = 0
  // Goes through the items in order, with before as the sum of the weights so far, so the order of
  // healthItemNames is the order around the ring. A weight of 20 after 10 points starts at about
  // 57.8 and is 115.6 - 3 = 112.6 long. The weights have to add up to 100 to close the ring.
  const arcs = healthItemNames.map(name => {
    const { weight } = healthItems[name]
    const start = (length * before) / 100
    before += weight
    return { name, weight, start, full: (length * weight) / 100 - gap }
  })
  const score = Math.round(report.total)
  return (
    <div className="relative size-55 flex-none">
      <svg
        viewBox="0 0 220 220"
        role="img"
        aria-label={translate("healthCheck.ringLabel", { score })}
        className="size-full -rotate-90"
      >
        {arcs.map(({ name, weight, start, full }) => {
          const earned = report.items[name]
          // The blank after the dash fills the rest of the circumference, so the pattern doesn't
          // repeat within the circle. The negative offset moves the dash forward to its start.
          const arc = (size: number, color: string) => (
            <circle
              cx={110}
              cy={110}
              r={radius}
              fill="none"
              stroke={color}
              strokeWidth={14}
              strokeDasharray={`${size} ${length - size}`}
              strokeDashoffset={-start}
            />
          )
          // The track comes first and the earned part is painted over it. Half of the points cover
          // half of the track, so 112.6 becomes 56.3. Nothing is drawn for a score of zero.
          return (
            <g key={name}>
              <title>{`${itemLabel(name)} ${tenth(earned)} / ${weight}`}</title>
              {arc(full, "var(--health-track)")}
              {earned > 0 && arc((full * earned) / weight, colorOf(name, earned))}
            </g>
          )
        })}
      </svg>
      <div className="absolute inset-0 grid place-content-center text-center">
        <span className="text-5xl font-[650] tracking-[-0.03em] tabular-nums">{score}</span>
        <span className="text-sm text-muted-foreground">
          {translate(`healthCheck.grade${report.grade as 1 | 2 | 3 | 4 | 5}`)}
        </span>
      </div>
    </div>
  )
}

/**
 * Picks the text in three stages: a full score needs no advice, an item with a known next step
 * says how many notes would bring how many points, and the others get general advice.
 */
const adviceOf = ({ items, nextSteps }: HealthReport, name: HealthItem): string => {
  if (items[name] >= healthItems[name].weight) return translate("healthCheck.full")
  const step = nextSteps[name]
  // Both conditions are needed: nextLabels may lack the item, and the report may have no step for
  // it.
  if (name in nextLabels && step) {
    return translate(nextLabels[name as keyof typeof nextLabels], {
      count: step.count,
      gain: tenth(step.gain),
    })
  }
  return translate(`healthCheck.advice.${name}`)
}

/**
 * Declared below adviceOf, which works because adviceOf reads it only when called during
 * rendering, after the module has been evaluated. An item added here needs texts that take count
 * and gain.
 */
const nextLabels = {
  journal: "healthCheck.next.journal",
  connected: "healthCheck.next.connected",
  solid: "healthCheck.next.solid",
  classified: "healthCheck.next.classified",
  reachable: "healthCheck.next.reachable",
  reciprocal: "healthCheck.next.reciprocal",
} as const

interface DeltaProps {
  readonly label: "healthCheck.yesterday" | "healthCheck.week"
  readonly delta: number
}

/**
 * Adds the plus sign itself, also for zero; a negative number brings its own sign. Only a gain is
 * coloured, while a loss keeps the colour of the text around it.
 */
const Delta = ({ label, delta }: DeltaProps) => (
  <span className={delta > 0 ? "text-health-good-text" : undefined}>
    {translate(label, { delta: `${delta >= 0 ? "+" : ""}${tenth(delta)}` })}
  </span>
)

interface HealthHeaderProps {
  readonly report: HealthReport
  readonly selected: HealthList
  readonly onSelect: (list: HealthList) => void
  /** The change of the score since yesterday and since a week ago. */
  readonly yesterday: number | undefined
  /**
   * Undefined means there is no score to compare with, unlike 0, which is shown as no change. The
   * text for a missing comparison appears only if both values are undefined.
   */
  readonly week: number | undefined
}

export const HealthHeader = ({
  report,
  selected,
  onSelect,
  yesterday,
  week,
}: HealthHeaderProps) => {
  const { items } = report
  // Adds the unrounded scores and shortens just the sum, so roundings don't pile up. The 50 is
  // fixed, so the weights of the scale items and of the structure items must each add up to 50.
  const sum = (names: readonly HealthItem[]) =>
    `${tenth(names.reduce((total, name) => total + items[name], 0))} / 50`
  // Measures the points that are missing, not the share: lacking 4 of 20 outweighs lacking 3 of 5.
  // On a tie the earlier item wins, and if even the worst lacks nothing, the healthy text is
  // shown.
  const weakest = structureItems
    .map(name => ({ name, lacks: healthItems[name].weight - items[name] }))
    .reduce((worst, each) => (each.lacks > worst.lacks ? each : worst))
  return (
    <>
      <div className="flex flex-wrap items-center gap-x-10 gap-y-6">
        <Ring report={report} />
        <div className="grid min-w-60 flex-1 gap-2.5">
          <p className="flex flex-wrap gap-x-5 gap-y-1 text-sm text-muted-foreground">
            <span>{`${translate("healthCheck.scale")} ${sum(scaleItems)}`}</span>
            <span>{`${translate("healthCheck.health")} ${sum(structureItems)}`}</span>
            <span>
              {yesterday === undefined && week === undefined && translate("healthCheck.noCompare")}
              {yesterday !== undefined && <Delta label="healthCheck.yesterday" delta={yesterday} />}
              {yesterday !== undefined && week !== undefined && " · "}
              {week !== undefined && <Delta label="healthCheck.week" delta={week} />}
            </span>
          </p>
          <p className="text-lg/7 font-medium">
            {weakest.lacks > 0
              ? translate(`healthCheck.conclusion.${weakest.name}`)
              : translate("healthCheck.healthy")}
          </p>
        </div>
      </div>
      <div className="@container mt-8">
        <div className="grid grid-cols-2 gap-2 @xl:grid-cols-3">
          {healthItemNames.map(name => {
            // An item without a list gets a disabled button with no pressed state. Two items can
            // share a list, so with deadEnds selected both reachable and reciprocal appear
            // pressed.
            const list = listOfItem[name]
            return (
              <button
                key={name}
                type="button"
                title={translate(`healthCheck.formula.${name}`)}
                aria-pressed={list && list === selected}
                disabled={!list}
                onClick={() => list && onSelect(list)}
                className={classNames(
                  "grid grid-cols-1 content-start gap-1 rounded-lg p-3 text-start bg-meta text-sm shadow-selected transition-colors",
                  list && "hover:bg-accent",
                )}
              >
                <span className="flex items-center gap-2">
                  <span
                    className="size-2 flex-none rounded-xs"
                    style={{ background: colorOf(name, items[name]) }}
                  />
                  <span className="min-w-0 flex-1 font-medium">{itemLabel(name)}</span>
                  <span className="text-muted-foreground tabular-nums">
                    {`${tenth(items[name])}/${healthItems[name].weight}`}
                  </span>
                </span>
                <span className="text-compact text-muted-foreground">{adviceOf(report, name)}</span>
              </button>
            )
          })}
        </div>
      </div>
    </>
  )
}
