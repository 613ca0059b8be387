/*
 * Draws the two ends of a row in the suggestion list: the icon of a command and the hint at its
 * end. Both accept values without a match, as an unknown id gets the text icon and an empty hint
 * shows nothing.
 */
import {
  AppWindow,
  Atom,
  Bookmark,
  Calendar,
  Code,
  FilePlus,
  Grid3x3,
  Hash,
  Heading2,
  Heading3,
  Heading4,
  Image,
  LayoutTemplate,
  Link2,
  List,
  ListFilter,
  ListOrdered,
  ListTodo,
  type LucideIcon,
  type LucideProps,
  MessageSquareWarning,
  Minus,
  Music,
  PanelTop,
  Paperclip,
  Parentheses,
  Shapes,
  Sigma,
  Smile,
  SquareCheck,
  SquareDashed,
  SquarePlay,
  Table2,
  TextQuote,
  Type,
} from "lucide-react"
import { classNames } from "#shared/lib/classNames.ts"
import type { SlashItemId } from "./slashItems.ts"

/**
 * The record covers the whole id type, so a new command without an icon here fails the type check.
 */
const icons: Readonly<Record<SlashItemId, LucideIcon>> = {
  text: Type,
  h2: Heading2,
  h3: Heading3,
  h4: Heading4,
  bullet: List,
  numbered: ListOrdered,
  quote: TextQuote,
  callout: MessageSquareWarning,
  todo: ListTodo,
  task: SquareCheck,
  code: Code,
  math: Sigma,
  tikz: Atom,
  table: Grid3x3,
  tabs: PanelTop,
  image: Image,
  diagram: Shapes,
  file: Paperclip,
  audio: Music,
  video: SquarePlay,
  webembed: AppWindow,
  bookmark: Bookmark,
  database: Table2,
  query: ListFilter,
  embed: SquareDashed,
  template: LayoutTemplate,
  divider: Minus,
  link: Link2,
  tag: Hash,
  blockRef: Parentheses,
  "new-page": FilePlus,
  emoji: Smile,
  date: Calendar,
  today: Calendar,
  yesterday: Calendar,
  tomorrow: Calendar,
}

/**
 * The id can be any string. `Object.hasOwn` keeps inherited names such as "toString" from being
 * taken for an icon.
 */
export const SlashIcon = ({ id, ...props }: LucideProps & { readonly id: string }) => {
  const Icon = Object.hasOwn(icons, id) ? icons[id as SlashItemId] : Type
  return <Icon aria-hidden {...props} />
}

/**
 * True if there is no letter of any script and no digit: "[]" gets the monospaced font, "1."
 * doesn't.
 */
const isSign = (hint: string): boolean => !/[\p{L}\d]/u.test(hint)

/** The sign, key or date at the end of a command's row. */
export const RowHint = ({ hint }: { readonly hint: string }) =>
  hint && (
    // In the interface's font, the brackets of a to-do look like a missing character.
    <span className={classNames("row-hint", isSign(hint) && "font-mono")}>{hint}</span>
  )
