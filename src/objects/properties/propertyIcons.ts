/** Icons of properties, and the colour that the next option of a label gets. */
import {
  AlignLeft,
  AtSign,
  BookOpen,
  Calendar,
  CircleDot,
  Clapperboard,
  Clock,
  Hash,
  Link2,
  ListChecks,
  type LucideIcon,
  PenLine,
  RefreshCw,
  Sprout,
  SquareCheck,
  Star,
  Tag,
  ThumbsUp,
  Type,
  Waypoints,
} from "lucide-react"
import {
  type PaletteColorName,
  paletteColors,
} from "#core/navigation/classLooks/classAppearance.tsx"
import {
  authorProperty,
  directorProperty,
  importanceProperty,
  maturityProperty,
  myRatingProperty,
  readingLogProperty,
  yearProperties,
} from "#model/objects/builtinProperties.ts"
import type { PropertyDefinition, PropertyKind } from "#model/objects/propertyKinds.ts"

/**
 * Chooses icons by the id of a property first and by its kind second, and the palette colour for a
 * label's next option. That colour is one place ahead of the number of options: the first option
 * gets index 1, and index 0 comes up only once the rest of the palette has been used, after which
 * it starts over.
 */
const builtinIcons: ReadonlyMap<string, LucideIcon> = new Map([
  [maturityProperty.id, Sprout],
  [importanceProperty.id, Star],
  [authorProperty.id, PenLine],
  [directorProperty.id, Clapperboard],
  [readingLogProperty.id, BookOpen],
  [myRatingProperty.id, ThumbsUp],
  ...yearProperties.map(({ id }) => [id, Calendar] as const),
])

/**
 * The Record type makes a new PropertyKind without an icon fail to compile.
 */
const kindIcons: Readonly<Record<PropertyKind, LucideIcon>> = {
  label: CircleDot,
  text: Type,
  url: Link2,
  checkbox: SquareCheck,
  date: Calendar,
  number: Hash,
  object: Waypoints,
  description: AlignLeft,
  aliases: AtSign,
  tags: Tag,
  createdAt: Clock,
  lastUpdated: Clock,
  iteration: RefreshCw,
}

/**
 * The flag changes the icon of labels only. Type is the fallback for a kind that is not in the
 * table at run time.
 */
export const kindIcon = (kind: PropertyKind, multiple = false): LucideIcon =>
  kind === "label" && multiple ? ListChecks : (kindIcons[kind] ?? Type)

/**
 * A builtin property keeps its own icon whatever its kind is.
 */
export const propertyIcon = ({ id, kind, multiple }: PropertyDefinition): LucideIcon =>
  builtinIcons.get(id) ?? kindIcon(kind, multiple)

/** Gray, the first of the palette, comes last. */
export const nextOptionColor = ({
  options = [],
}: Pick<PropertyDefinition, "options">): PaletteColorName =>
  paletteColors[(options.length + 1) % paletteColors.length]!
