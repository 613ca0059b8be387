/*
 * Draws the marker of an outline row that is a guide step, as a read-only checkbox. The guide and
 * step come from the block's properties, and guidesStore tells whether that step is done, so the
 * mark follows the store and not a click.
 */
import type { MouseEvent } from "react"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import type { RowContext } from "#outline/kinds/rowKind.ts"
import { guidesStore, isStepDone } from "./guidesStore.ts"
import "./guideStep.css"

interface GuideStepCheckboxProps {
  readonly guide: unknown
  readonly step: unknown
  readonly className: string
  readonly onContextMenu: (event: MouseEvent) => void
}

/** Shows whether the step is done. The user can't tick it. */
const GuideStepCheckbox = ({ guide, step, className, onContextMenu }: GuideStepCheckboxProps) => {
  // Block properties are untyped, so both are checked first. A row that lacks either one counts as
  // not done.
  const isDone = useStateStore(
    guidesStore,
    state =>
      typeof guide === "string" && typeof step === "string" && isStepDone(state, guide, step),
  )
  const label = translate(isDone ? "guides.stepDone" : "guides.stepAuto")
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: There is nothing to do with it.
    <span
      role="checkbox"
      aria-checked={isDone}
      aria-readonly
      aria-label={label}
      title={label}
      data-guide-step={step}
      data-done={isDone ? "" : undefined}
      className={`${className} guide-step`}
      onContextMenu={onContextMenu}
    />
  )
}

/**
 * The row's context menu still opens from the marker, although a click on it does nothing here.
 */
export const GuideStepMarker = ({ block, markerClass, openMenu }: RowContext) => (
  <GuideStepCheckbox
    guide={block.props?.guide}
    step={block.props?.step}
    className={markerClass}
    onContextMenu={openMenu}
  />
)
