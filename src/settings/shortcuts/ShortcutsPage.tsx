/*
 * Shows the page of keyboard shortcuts with a search field and a choice of platform. On each
 * render the registry is filtered by platform and features, then by the typed text, and what is
 * left is grouped under headings. The grouping gets the list from before the search as well, since
 * it judges by all entries of a group whether they share a context. The two filters are exported
 * functions that also work without the component.
 */
import { Search, SearchX } from "lucide-react"
import { useState } from "react"
import {
  type CommandId,
  type CommandRow,
  commandTable,
} from "#core/navigation/keys/commandTable.ts"
import {
  buildShortcutRegistry,
  combinationLabel,
  platformKeys,
  type ShortcutEntry,
  shortcutKeyParts,
} from "#core/navigation/keys/shortcutKeys.ts"
import { useRelatedNotesOn } from "#core/navigation/notes/relatedNotes.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { TextInput } from "#shared/controls/Field.tsx"
import { KeyCap } from "#shared/controls/KeyHints.tsx"
import { EmptyState } from "#shared/controls/Placeholders.tsx"
import { SegmentedControl } from "#shared/controls/SegmentedControl.tsx"
import { classNames } from "#shared/lib/classNames.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import { currentPlatform, inDesktopShell, type KeyboardPlatform } from "#shared/lib/platform.ts"

interface ShortcutKeysProps {
  readonly id: string
  readonly system?: KeyboardPlatform
  /** Only shows the first combination if there are several. */
  readonly first?: boolean
  readonly className?: string
}

/**
 * The keys of a shortcut with the signs of the user's keyboard; nothing for an unknown shortcut.
 */
const ShortcutKeys = ({
  id,
  system = currentPlatform(),
  first = false,
  className,
}: ShortcutKeysProps) => {
  // The cast below relies on this check. Only own properties count, so an inherited name such as
  // `toString` is unknown too.
  if (!Object.hasOwn(commandTable, id)) return null
  const row: CommandRow = commandTable[id as CommandId]
  // With `first` the list is cut to one combination; an end of `undefined` keeps them all.
  const combinations = platformKeys(row, system).slice(0, first ? 1 : undefined)
  return (
    <span
      className={classNames("flex flex-wrap items-center justify-end gap-x-3 gap-y-1", className)}
    >
      {combinations.map(combination => (
        <span key={combination} className="flex items-center gap-1.5">
          {shortcutKeyParts(combination, system).map((caps, step) => (
            <span key={step} className="flex items-center gap-1">
              {step > 0 && <span className="pe-0.5 text-xs text-muted-foreground">→</span>}
              {caps.map(cap => (
                <KeyCap
                  key={cap}
                  className="grid h-5.5 min-w-5.5 place-items-center rounded-xs bg-muted px-1.5 text-foreground inset-ring inset-ring-border"
                >
                  {cap}
                </KeyCap>
              ))}
            </span>
          ))}
        </span>
      ))}
    </span>
  )
}

/**
 * Linux has no value of its own here and shares `windows`. `as const satisfies` keeps the exact
 * values for the control's type and still checks them against `KeyboardPlatform`.
 */
const systems = [
  { value: "mac", label: "Mac" },
  { value: "windows", label: "Windows / Linux" },
] as const satisfies readonly { value: KeyboardPlatform; label: string }[]

/**
 * Two conditions must both hold for an entry to stay. One for the application only is listed just
 * for the Mac, so choosing Windows hides it even inside the desktop shell. One of the feature
 * `related` is listed only while that feature is on.
 */
export const listedShortcuts = (system: KeyboardPlatform, relatedOn: boolean): ShortcutEntry[] =>
  buildShortcutRegistry(inDesktopShell(), system).filter(
    ({ appOnly, feature }) =>
      (!appOnly || system === "mac") && (feature !== "related" || relatedOn),
  )

/** Finds shortcuts by their description and keys. The keys may be typed as words or as signs. */
export const findShortcuts = (
  entries: readonly ShortcutEntry[],
  text: string,
  system: KeyboardPlatform,
): ShortcutEntry[] => {
  // A blank search becomes an empty text, which is part of every text, so all entries are found.
  const query = text.trim().toLowerCase()
  return entries.filter(entry => {
    const { label, group, context } = entry
    const keys = platformKeys(entry, system)
    const labels = keys.map(combination => combinationLabel(combination, system))
    // All parts are joined into one text, so the search may hit the description, the group, the
    // context or the keys. The keys are in it twice, as labels for the platform and as raw
    // combinations, so that `ctrl+b` and `Mod+KeyB` both find `bold` on Windows.
    return [label, group, context, ...labels, ...keys].join(" ").toLowerCase().includes(query)
  })
}

interface ShortcutGroup {
  readonly name: string
  readonly entries: readonly ShortcutEntry[]
  /** Where the shortcuts work; null if they differ, so that each says it itself. */
  readonly context: string | null
}

/**
 * Puts the found entries under their group names, with the groups of single keys first and the
 * others in the order in which `groupBy` gives them.
 */
const groupShortcuts = (
  found: readonly ShortcutEntry[],
  all: readonly ShortcutEntry[],
): ShortcutGroup[] => {
  // These are compared with the `group` of the entries, so they have to be the very same text. One
  // that matches no group is dropped below.
  const singleKeys = [
    translate("singleKeys.groupSelection"),
    translate("singleKeys.groupPage"),
    translate("singleKeys.groupGo"),
  ]
  const groups = groupBy(found, ({ group }) => group)
  // A set keeps the first place of a name, so a group of single keys isn't listed again when the
  // found groups follow. If the found groups are "Text" and the third single key group, that one
  // comes first and "Text" second; the other two are dropped because they have no entries.
  const names = [...new Set([...singleKeys, ...groups.keys()])].filter(name => groups.has(name))
  return names.map(name => {
    // Taken from `all` and not from `found`, so that the context doesn't move between heading and
    // entries while the user types. If three entries share a context and one is found, it still
    // stands under the heading. A group with a single entry in `all` doesn't count as shared, and
    // the entry shows the context itself.
    const contexts = all.filter(({ group }) => group === name).map(({ context }) => context)
    const isShared = contexts.length > 1 && new Set(contexts).size === 1
    return { name, entries: groups.get(name)!, context: isShared ? contexts[0]! : null }
  })
}

interface GroupProps extends ShortcutGroup {
  readonly system: KeyboardPlatform
}

/**
 * The context stands either once under the heading or at each entry. In the second case the line
 * of an entry also carries the note on pressing keys in sequence.
 */
const Group = ({ name, entries, context, system }: GroupProps) => (
  <section aria-label={name} className="mt-8.5">
    <h2 className="heading-3">{name}</h2>
    {context && <p className="text-compact text-muted-foreground">{context}</p>}
    <ul className="mt-2">
      {entries.map(entry => (
        <li
          key={entry.id}
          data-shortcut-id={entry.id}
          className="-mx-2.5 flex min-h-8.5 items-center gap-6 rounded-md px-2.5 py-1.5 hover:bg-muted/70"
        >
          <div className="min-w-0 flex-1">
            {entry.label}
            {!context && (
              <p className="text-xs text-muted-foreground">
                {entry.context}
                {entry.sequence &&
                  ` · ${translate("shortcutsPage.meansPressInSequenceWithin1Second")}`}
              </p>
            )}
          </div>
          <ShortcutKeys id={entry.id} system={system} className="max-w-[55%]" />
        </li>
      ))}
    </ul>
  </section>
)

/**
 * For the placeholder and the help texts, which name the modifier in the middle of a sentence.
 */
const mod = (system: KeyboardPlatform) => (system === "mac" ? "⌘" : "Ctrl")

export const ShortcutsPage = () => {
  // The result isn't needed. `translate` is a plain function that is also called outside of
  // components, so it can't make this one render again by itself.
  useLanguage()
  const relatedOn = useRelatedNotesOn()
  const [text, setText] = useState("")
  // `currentPlatform` is handed over as a function, so it only gives the first value. After that
  // the user's choice counts, for the signs of the keys as well as for which entries are listed.
  const [system, setSystem] = useState<KeyboardPlatform>(currentPlatform)
  // Both lists are worked out on each render and not kept in state, so they can't fall behind the
  // platform or the text.
  const all = listedShortcuts(system, relatedOn)
  const found = findShortcuts(all, text, system)
  const modifier = mod(system)
  return (
    <section data-shortcuts="">
      <h1 className="page-title font-heading!">{translate("appSidebar.keyboardShortcuts")}</h1>
      <p className="page-intro">{translate("shortcutsPage.intro")}</p>
      <div className="mt-5 flex flex-wrap items-center gap-2.5">
        <div className="relative min-w-[min(15rem,100%)] flex-1">
          <Search
            aria-hidden
            className="pointer-events-none absolute inset-y-0 start-2.5 my-auto text-muted-foreground"
          />
          <TextInput
            type="search"
            className="ps-8.5"
            aria-label={translate("shortcutsPage.searchShortcuts")}
            placeholder={translate("shortcutsPage.searchAnActionOrKeyEG", { mod: modifier })}
            value={text}
            onChange={event => setText(event.target.value)}
          />
        </div>
        <SegmentedControl
          size="md"
          label={translate("shortcutsPage.shortcutPlatform")}
          value={system}
          options={systems}
          onChange={setSystem}
          segmentClassName="flex-auto!"
        />
      </div>
      <p aria-live="polite" className="mt-2.5 text-xs text-muted-foreground tabular-nums">
        {translate("messages.shortcuts", { count: found.length })}
      </p>
      {found.length === 0 && (
        <EmptyState icon={SearchX}>{translate("shortcutsPage.noMatchingShortcuts")}</EmptyState>
      )}
      {groupShortcuts(found, all).map(group => (
        <Group key={group.name} {...group} system={system} />
      ))}
      <section className="mt-10 grid gap-1.5 rounded-xl bg-meta px-4.5 py-3.5 shadow-selected">
        <h2 className="font-medium">{translate("shortcutsPage.typingTriggersAndMouseActions")}</h2>
        {[
          translate("shortcutsPage.typeToLinkAnObjectToReference"),
          translate("messages.mouseHelp", { modifier }),
          translate("messages.brainWalkHelp", { modifier }),
        ].map(line => (
          <p key={line} className="text-compact text-muted-foreground">
            {line}
          </p>
        ))}
      </section>
    </section>
  )
}
