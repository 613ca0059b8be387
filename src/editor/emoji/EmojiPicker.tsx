/** A grid of all emoji with a search field, for the icons of notes, tabs and callouts. */
import {
  type EmojiDataResolver,
  type EmojiPickerListComponents,
  EmojiPicker as Grid,
} from "frimousse"
import { useState } from "react"
import { pushRecentEmoji, readRecentEmoji } from "#data/prefs/recentChoices.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { Button } from "#shared/controls/Button.tsx"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import {
  componentGroup,
  type EmojiLocale,
  type EmojiRecord,
  emojiLocales,
  fetchEmojiFile,
} from "./emojiLookup.ts"
import "./emojiPicker.css"
import { LoadingView } from "#shared/controls/Placeholders.tsx"

interface EmojiMessages {
  readonly groups: readonly {
    readonly key: string
    /**
     * The name of the group as the grid shows it in its caption.
     */
    readonly message: string
    readonly order: number
  }[]
}

/**
 * Emoji of this version are still shown; those with a higher one are left out by `loadEmoji`.
 */
const newestVersion = 17

/** Tells the grid to search all emoji as one group. In groups, the best matches could come last. */
const ungrouped = "ungrouped"

/** Replaces the grid's own loading, which would fill the small storage that the whole application shares. */
const loadEmoji: EmojiDataResolver = async (locale, { emojibaseUrl }) => {
  // Loads both files at the same time. If either fails, the whole promise rejects and the grid
  // gets no partial data.
  const [emojis, { groups }] = await Promise.all([
    fetchEmojiFile(locale as EmojiLocale, "data") as Promise<EmojiRecord[]>,
    fetchEmojiFile(locale as EmojiLocale, "messages") as Promise<EmojiMessages>,
  ])
  // The address serves as a switch here and is never fetched. `EmojiPicker` sets it to `ungrouped`
  // while the search field holds text.
  const isUngrouped = emojibaseUrl === ungrouped
  // The category of each emoji must equal the index of one of the categories. An emoji of group 3
  // gets category 3, under the caption whose `order` is 3. During a search it gets 0, the index of
  // the single category without a caption. Emoji without a group and those of the component group
  // are dropped in both cases.
  return {
    locale,
    emojis: emojis.flatMap(({ emoji, label, tags = [], group, version }) =>
      group === undefined || group === componentGroup || version > newestVersion
        ? []
        : [{ emoji, label, tags, category: isUngrouped ? 0 : group, version }],
    ),
    categories: isUngrouped
      ? [{ index: 0, label: "" }]
      : groups
          .filter(({ order }) => order !== componentGroup)
          .map(({ order, message }) => ({ index: order, label: message })),
    skinTones: { light: "", "medium-light": "", medium: "", "medium-dark": "", dark: "" },
  }
}

const gridParts: EmojiPickerListComponents = {
  // `category` is taken out of the props because it is an object for the caption, not an attribute
  // of a `div`.
  CategoryHeader: ({ category, ...props }) => (
    <div {...props} className="emoji-caption">
      {category.label}
    </div>
  ),
  // ARIA counts rows from 1 and the grid from 0, so row 0 is announced as 1. A row without an
  // index gets no attribute rather than a wrong number.
  Row: ({ children, "aria-rowindex": row, ...props }) => (
    <div {...props} {...(row !== undefined && { "aria-rowindex": row + 1 })} className="emoji-row">
      {children}
    </div>
  ),
  // The spread passes on the handlers and states of the grid. The role, the column and the class
  // come after it, so they win over values of the same name. The column is counted from 1, as the
  // rows are.
  Emoji: ({ emoji, "aria-colindex": column = 0, ...props }) => (
    <button
      type="button"
      {...props}
      role="gridcell"
      aria-colindex={column + 1}
      className="emoji-button"
    >
      {emoji.emoji}
    </button>
  ),
}

/** The emoji from which the random button picks. */
const everydayEmoji = [..."📚💡🌱🔬🎨🎵🧭🌍🌋🌊🍀☕🚀🧩🔭📝🏠🎯"]

export interface EmojiPickerProps {
  /** Called with undefined if the emoji is removed. */
  readonly onSelect: (emoji?: string) => void
  /**
   * Leaving this out gives the title for choosing an icon.
   */
  readonly title?: string
  /** The text of the button that removes the emoji. Null hides the button. */
  readonly remove?: string | null
  /** Whether there is a button that picks a random emoji. */
  readonly random?: boolean
}

/**
 * The default texts are translated on each render, so they follow a change of language. For
 * `remove`, only undefined takes the default; null is kept and hides the button.
 */
export const EmojiPicker = ({
  onSelect,
  title = translate("iconCover.chooseIcon"),
  remove = translate("iconCover.remove"),
  random = true,
}: EmojiPickerProps) => {
  // Passed as a function, so the stored list is read only on the first render.
  const [recent, setRecent] = useState(readRecentEmoji)
  // The way of every chosen emoji, whether from the grid, the recent ones or the random button: it
  // is remembered first and then handed to the caller. The remove button calls `onSelect`
  // directly, so it leaves the recent list alone.
  const select = (emoji: string) => {
    setRecent(pushRecentEmoji(emoji))
    onSelect(emoji)
  }
  // Follows the trimmed text of the search field, so spaces alone don't count as a search and the
  // groups stay.
  const [isSearching, setSearching] = useState(false)
  const search = translate("iconCover.searchEmoji")
  return (
    <Grid.Root
      locale={emojiLocales[useLanguage()]}
      resolveEmojiData={loadEmoji}
      {...(isSearching && { emojibaseUrl: ungrouped })}
      columns={9}
      onEmojiSelect={({ emoji }) => select(emoji)}
      className="emoji-picker"
    >
      <p className="px-3.5 pt-3 font-medium">{title}</p>
      <div className="px-3 py-2.5">
        <Grid.Search
          autoFocus
          aria-label={search}
          placeholder={search}
          className="field"
          // The grid doesn't know which keys choose a candidate of an input method.
          onKeyDown={event => isComposingKey(event.nativeEvent) && event.stopPropagation()}
          onChange={({ target }) => setSearching(target.value.trim() !== "")}
        />
      </div>
      {recent.length > 0 && (
        <div className="flex-none">
          <p className="emoji-caption">{translate("iconCover.recent")}</p>
          <div className="emoji-row flex-wrap">
            {recent.map(emoji => (
              <button
                key={emoji}
                type="button"
                aria-label={emoji}
                className="emoji-button"
                onClick={() => select(emoji)}
              >
                {emoji}
              </button>
            ))}
          </div>
        </div>
      )}
      <Grid.Viewport className="min-h-0 flex-1">
        <Grid.Loading>
          <LoadingView className="p-4" />
        </Grid.Loading>
        <Grid.Empty className="emoji-empty">{translate("iconCover.empty")}</Grid.Empty>
        <Grid.List components={gridParts} />
      </Grid.Viewport>
      {(random || remove !== null) && (
        <div className="flex flex-none justify-between border-t border-border p-1.5">
          {random && (
            <Button
              look="quiet"
              size="sm"
              onClick={() =>
                select(everydayEmoji[Math.floor(Math.random() * everydayEmoji.length)]!)
              }
            >
              🎲 {translate("iconCover.random")}
            </Button>
          )}
          {remove !== null && (
            <Button look="quiet" size="sm" className="ms-auto" onClick={() => onSelect()}>
              {remove}
            </Button>
          )}
        </div>
      )}
    </Grid.Root>
  )
}
