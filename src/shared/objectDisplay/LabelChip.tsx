/*
 * Draws an option as a coloured chip. An option whose id stands for a rating level gets an icon or
 * stars beside or instead of its words, and others show their name. The outer element carries the
 * words for screen readers, whatever is drawn inside.
 */
import { Bean, Flower2, Leaf, type LucideIcon, Sprout, TreePine } from "lucide-react"
import { chipClassOfOption } from "#core/navigation/classLooks/classAppearance.tsx"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { ratingLevelOf } from "#model/objects/builtinProperties.ts"
import { levelText, optionLabel, optionWords } from "#model/objects/classLabels.ts"
import type { PropertyOption } from "#model/objects/propertyKinds.ts"
import { classNames } from "#shared/lib/classNames.ts"

/**
 * In order of level, starting at 1: level 1 takes Bean, level 5 TreePine.
 */
const maturityIcons: readonly LucideIcon[] = [Bean, Sprout, Leaf, Flower2, TreePine]

/**
 * Level 2 gives two full stars and three pale ones. The level must lie between 0 and 5, since
 * repeat throws on a negative count.
 */
const Stars = ({ level }: { readonly level: number }) => (
  <span aria-hidden>
    {"★".repeat(level)}
    <span className="opacity-30">{"★".repeat(5 - level)}</span>
  </span>
)

interface LabelChipProps {
  readonly option: PropertyOption
}

const LabelChipContent = ({ option }: LabelChipProps) => {
  const name = optionLabel(option, useLanguage())
  const rating = ratingLevelOf(option.id)
  // Empty without a rating too, so the return below covers both cases.
  const text = rating && levelText(name, rating)
  if (!text) return <span className="truncate">{name}</span>
  const { scale, level } = rating
  const Icon = scale === "maturity" && maturityIcons[level - 1]
  // A name with other words in it keeps its text.
  const isStars = scale === "importance" && /^[★☆]+$/.test(text.rest)
  return (
    <>
      {/* The picture grows with the level, and both would be too long for a column. */}
      {Icon ? (
        <Icon aria-hidden className="size-3 flex-none" />
      ) : (
        <span className="tabular-nums">{text.prefix}</span>
      )}
      {isStars ? <Stars level={level} /> : <span className="truncate">{text.rest}</span>}
    </>
  )
}

/** An option of a label property, in its colour. */
export const LabelChip = ({ option }: LabelChipProps) => {
  const language = useLanguage()
  return (
    <span
      role="img"
      aria-label={optionWords(option, language)}
      data-label-chip={optionLabel(option, language)}
      className={classNames(
        "inline-flex max-w-full min-w-0 items-center gap-1 rounded-sm px-[7px] text-xs leading-5 whitespace-nowrap",
        chipClassOfOption(option),
      )}
    >
      <LabelChipContent option={option} />
    </span>
  )
}
