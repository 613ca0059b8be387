/*
 * Renders the release notes as a page, with a section for each release in the order of
 * `releaseNotes` and an `Item` for each change. Both components take the language from
 * `useLanguage`, and the helpers of `releaseNotes.ts` settle missing translations and platform
 * lists before anything is drawn. Message keys are built from an item's type and platforms, so a
 * new type or platform needs its messages too.
 */
import { dateFormatter } from "#model/dates/dayLabels.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import {
  type ChangelogItem,
  itemPlatforms,
  localizedText,
  releaseNotes,
  summaryLines,
} from "./releaseNotes.ts"

/**
 * The `Record` over the item types makes a new type fail to compile until it has colours here. The
 * class names are written out in full because Tailwind finds them by scanning the source text.
 */
const badges: Readonly<Record<ChangelogItem["type"], string>> = {
  add: "bg-(--health-good-bg) text-health-good-text",
  improve: "bg-info/10 text-info",
  fix: "bg-destructive/10 text-destructive",
}

const Item = ({ item }: { readonly item: ChangelogItem }) => {
  const language = useLanguage()
  // A missing summary gives no lines, so nothing is drawn below the title; one line becomes a
  // paragraph, two or more a list. The lines are also the React keys of that list, so they have to
  // differ within a summary.
  const lines = summaryLines(localizedText(item.summary, language))
  // At least one entry: an item that names no platform gives `all`, which has its own message key.
  const platforms = itemPlatforms(item)
  return (
    <li data-changelog-item={item.type} className="flex gap-3.5">
      <span
        className={`mt-0.5 h-fit w-16 flex-none rounded-sm py-0.5 text-center text-xs ${badges[item.type]}`}
      >
        {translate(`changelog.type.${item.type}`)}
      </span>
      <div className="grid min-w-0 gap-1">
        <p className="font-medium">{localizedText(item.title, language)}</p>
        {lines.length === 1 && <p className="text-muted-foreground">{lines[0]}</p>}
        {lines.length > 1 && (
          <ul className="list-disc ps-4.5 text-muted-foreground">
            {lines.map(line => (
              <li key={line}>{line}</li>
            ))}
          </ul>
        )}
        <p data-changelog-platforms={platforms.join(" ")} className="flex flex-wrap gap-1.5">
          {platforms.map(platform => (
            <span
              key={platform}
              className="rounded-sm px-1.5 text-xs text-muted-foreground shadow-[inset_0_0_0_1px_var(--border)]"
            >
              {translate(`changelog.platform.${platform}`)}
            </span>
          ))}
        </p>
      </div>
    </li>
  )
}

export const ChangelogPage = () => {
  const language = useLanguage()
  const dates = dateFormatter({ year: "numeric", month: "long", day: "numeric" }, language)
  // `version` is both the React key and part of the heading's id, which `aria-labelledby` refers
  // to, so it must be unique. Items are keyed by their Chinese title, the one language the type
  // requires.
  return (
    <div data-changelog="" className="max-w-[42rem] text-sm">
      <h1 className="page-title">{translate("changelog.title")}</h1>
      <p className="page-intro">{translate("changelog.intro")}</p>
      {releaseNotes.map(({ version, date, items }) => (
        <section
          key={version}
          data-changelog-version={version}
          aria-labelledby={`changelog-${version}`}
          className="mt-9"
        >
          <h2 id={`changelog-${version}`} className="flex items-baseline gap-3">
            <span className="text-base/6 font-semibold">{`v${version}`}</span>
            {/* Noon in the reader's time zone, so that the date is the same everywhere. */}
            <time dateTime={date} className="text-compact font-normal text-muted-foreground">
              {dates.format(new Date(`${date}T12:00`))}
            </time>
          </h2>
          <ul className="mt-4 grid gap-5">
            {items.map(item => (
              <Item key={item.title["zh-CN"]} item={item} />
            ))}
          </ul>
        </section>
      ))}
    </div>
  )
}
