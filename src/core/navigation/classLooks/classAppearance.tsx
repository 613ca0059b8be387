/** The icons and colours of classes, and the chips of options. */
import {
  Book,
  Bookmark,
  Briefcase,
  Building2,
  CalendarDays,
  CalendarRange,
  CircleQuestionMark,
  CodeXml,
  FileText,
  Film,
  FlaskConical,
  FolderKanban,
  Globe,
  GraduationCap,
  Hash,
  Heart,
  LayoutTemplate,
  Lightbulb,
  type LucideIcon,
  type LucideProps,
  Map as MapIcon,
  MessageSquare,
  Music,
  Newspaper,
  Package,
  Quote,
  Sparkles,
  SquareCheck,
  Star,
  Table2,
  Target,
  User,
  Users,
  Wrench,
} from "lucide-react"
import { type BuiltinClassId, classIds, isBuiltinClassId } from "#model/objects/builtinClasses.ts"
import { ratingLevelOf } from "#model/objects/builtinProperties.ts"
import { classDefinition, isCustomClass } from "#model/objects/classRegistry.ts"

// Icons

/** Icons that users can choose for their own classes. */
const classIconSet = {
  file: FileText,
  book: Book,
  bookmark: Bookmark,
  quote: Quote,
  newspaper: Newspaper,
  user: User,
  users: Users,
  building: Building2,
  briefcase: Briefcase,
  project: FolderKanban,
  target: Target,
  table: Table2,
  question: CircleQuestionMark,
  message: MessageSquare,
  graduation: GraduationCap,
  flask: FlaskConical,
  code: CodeXml,
  wrench: Wrench,
  package: Package,
  globe: Globe,
  map: MapIcon,
  film: Film,
  music: Music,
  heart: Heart,
  star: Star,
} as const satisfies Readonly<Record<string, LucideIcon>>

/** Icons of built-in classes, which users can't choose. */
const reservedIcons = {
  sparkles: Sparkles,
  lightbulb: Lightbulb,
  "calendar-days": CalendarDays,
  "calendar-range": CalendarRange,
  "layout-template": LayoutTemplate,
  "square-check": SquareCheck,
  hash: Hash,
} as const satisfies Readonly<Record<string, LucideIcon>>

type ChosenIconName = keyof typeof classIconSet
export type ClassIconName = ChosenIconName | keyof typeof reservedIcons

/** The icons that users can choose, in the order in which they are offered. */
export const classIconChoices = Object.keys(classIconSet) as readonly ChosenIconName[]

export const classIcons: Readonly<Record<ClassIconName, LucideIcon>> = {
  ...classIconSet,
  ...reservedIcons,
}

interface LightAndDark {
  readonly light: string
  readonly dark: string
}

interface BuiltinLook extends LightAndDark {
  /** The name of the class in the style sheets' colours. */
  readonly type: string
  /** The icon of a built-in class. It wins over the icon in the class's definition. */
  readonly icon?: ClassIconName
}

const look = (
  type: string,
  light: string,
  dark: string,
  icon?: keyof typeof reservedIcons,
): BuiltinLook => ({ type, light, dark, ...(icon && { icon }) })

const builtinLooks: Readonly<Record<BuiltinClassId, BuiltinLook>> = {
  [classIds.concept]: look("concept", "#1689E5", "#25A0FD", "lightbulb"),
  [classIds.idea]: look("idea", "#A66F00", "#FFC403", "sparkles"),
  [classIds.page]: look("page", "#1689E5", "#25A0FD"),
  [classIds.dailyNote]: look("daily", "#F04A43", "#FF544D", "calendar-days"),
  [classIds.period]: look("time", "#E65C3B", "#FF785A", "calendar-range"),
  [classIds.okr]: look("okr", "#DB3555", "#F85578"),
  [classIds.task]: look("task", "#4F46E5", "#818CF8", "square-check"),
  [classIds.database]: look("database", "#0D9488", "#2DD4BF"),
  [classIds.tag]: look("tag", "#0AA365", "#4BF2A1", "hash"),
  [classIds.book]: look("book", "#9259ED", "#9D6BFF"),
  [classIds.person]: look("person", "#A653CF", "#B66DFA"),
  [classIds.movie]: look("movie", "#C346AE", "#D96DCE"),
  [classIds.article]: look("zevrin", "#E11D48", "#FB7185"),
  [classIds.template]: look("template", "#71717A", "#A1A1AA", "layout-template"),
}

const builtinLook = (classId: string): BuiltinLook | null =>
  isBuiltinClassId(classId) ? builtinLooks[classId] : null

const isChosenIcon = (name: string): name is ChosenIconName => Object.hasOwn(classIconSet, name)

export const classIconName = (classId: string): ClassIconName => {
  const icon = classDefinition(classId)?.icon ?? ""
  return builtinLook(classId)?.icon ?? (isChosenIcon(icon) ? icon : "file")
}

export const ClassIcon = ({ classId, ...rest }: LucideProps & { readonly classId: string }) => {
  const Icon = classIcons[classIconName(classId)]
  return <Icon aria-hidden {...rest} />
}

// Colours

interface PaletteColor extends LightAndDark {
  /**
   * The style classes of option chips and class icons. They are written out, so that the style
   * sheet's builder finds them.
   */
  readonly chip: string
  readonly icon: string
}

const palette = {
  gray: {
    light: "#4A5565",
    dark: "#99A1AF",
    chip: "bg-gray-100 text-gray-700 dark:bg-gray-500/20 dark:text-gray-300",
    icon: "text-gray-600 dark:text-gray-400",
  },
  red: {
    light: "#E7000B",
    dark: "#FF6467",
    chip: "bg-red-100 text-red-800 dark:bg-red-500/20 dark:text-red-200",
    icon: "text-red-600 dark:text-red-400",
  },
  orange: {
    light: "#F54900",
    dark: "#FF8904",
    chip: "bg-orange-100 text-orange-800 dark:bg-orange-500/20 dark:text-orange-200",
    icon: "text-orange-600 dark:text-orange-400",
  },
  amber: {
    light: "#E17100",
    dark: "#FFB900",
    chip: "bg-amber-100 text-amber-800 dark:bg-amber-500/20 dark:text-amber-200",
    icon: "text-amber-600 dark:text-amber-400",
  },
  yellow: {
    light: "#D08700",
    dark: "#FDC700",
    chip: "bg-yellow-100 text-yellow-800 dark:bg-yellow-400/20 dark:text-yellow-200",
    icon: "text-yellow-600 dark:text-yellow-400",
  },
  lime: {
    light: "#5EA500",
    dark: "#9AE600",
    chip: "bg-lime-100 text-lime-800 dark:bg-lime-400/20 dark:text-lime-200",
    icon: "text-lime-600 dark:text-lime-400",
  },
  green: {
    light: "#00A63E",
    dark: "#05DF72",
    chip: "bg-green-100 text-green-800 dark:bg-green-500/20 dark:text-green-200",
    icon: "text-green-600 dark:text-green-400",
  },
  emerald: {
    light: "#009966",
    dark: "#00D492",
    chip: "bg-emerald-100 text-emerald-800 dark:bg-emerald-500/20 dark:text-emerald-200",
    icon: "text-emerald-600 dark:text-emerald-400",
  },
  teal: {
    light: "#009689",
    dark: "#00D5BE",
    chip: "bg-teal-100 text-teal-800 dark:bg-teal-500/20 dark:text-teal-200",
    icon: "text-teal-600 dark:text-teal-400",
  },
  cyan: {
    light: "#0092B8",
    dark: "#00D3F2",
    chip: "bg-cyan-100 text-cyan-800 dark:bg-cyan-500/20 dark:text-cyan-200",
    icon: "text-cyan-600 dark:text-cyan-400",
  },
  sky: {
    light: "#0084D1",
    dark: "#00BCFF",
    chip: "bg-sky-100 text-sky-800 dark:bg-sky-500/20 dark:text-sky-200",
    icon: "text-sky-600 dark:text-sky-400",
  },
  blue: {
    light: "#155DFC",
    dark: "#51A2FF",
    chip: "bg-blue-100 text-blue-800 dark:bg-blue-500/20 dark:text-blue-200",
    icon: "text-blue-600 dark:text-blue-400",
  },
  indigo: {
    light: "#4F39F6",
    dark: "#7C86FF",
    chip: "bg-indigo-100 text-indigo-800 dark:bg-indigo-500/20 dark:text-indigo-200",
    icon: "text-indigo-600 dark:text-indigo-400",
  },
  violet: {
    light: "#7F22FE",
    dark: "#A684FF",
    chip: "bg-violet-100 text-violet-800 dark:bg-violet-500/20 dark:text-violet-200",
    icon: "text-violet-600 dark:text-violet-400",
  },
  purple: {
    light: "#9810FA",
    dark: "#C27AFF",
    chip: "bg-purple-100 text-purple-800 dark:bg-purple-500/20 dark:text-purple-200",
    icon: "text-purple-600 dark:text-purple-400",
  },
  fuchsia: {
    light: "#C800DE",
    dark: "#ED6AFF",
    chip: "bg-fuchsia-100 text-fuchsia-800 dark:bg-fuchsia-500/20 dark:text-fuchsia-200",
    icon: "text-fuchsia-600 dark:text-fuchsia-400",
  },
  pink: {
    light: "#E60076",
    dark: "#FB64B6",
    chip: "bg-pink-100 text-pink-800 dark:bg-pink-500/20 dark:text-pink-200",
    icon: "text-pink-600 dark:text-pink-400",
  },
  rose: {
    light: "#EC003F",
    dark: "#FF637E",
    chip: "bg-rose-100 text-rose-800 dark:bg-rose-500/20 dark:text-rose-200",
    icon: "text-rose-600 dark:text-rose-400",
  },
} as const satisfies Readonly<Record<string, PaletteColor>>

export type PaletteColorName = keyof typeof palette

/** The colours for options and the user's classes, in the order in which they are offered. */
export const paletteColors = Object.keys(palette) as readonly PaletteColorName[]

/** The colour for the next option of a label. Gray comes last, though it is the first of the palette. */
export const nextOptionColor = ({
  options = [],
}: {
  readonly options?: readonly unknown[]
}): PaletteColorName => paletteColors[(options.length + 1) % paletteColors.length]!

const inPalette = (name: string | undefined): PaletteColorName | null =>
  name !== undefined && Object.hasOwn(palette, name) ? (name as PaletteColorName) : null

/** The colour of one of the user's classes. Null for an unknown class without a colour. */
const customColor = (classId: string): PaletteColorName | null => {
  const color = classDefinition(classId)?.color
  return color || isCustomClass(classId) ? (inPalette(color) ?? "blue") : null
}

const pageLook = builtinLooks[classIds.page]

/** For things that are drawn without the page's style sheets: native shells, images, print. */
export const classColors = (classId: string): LightAndDark => {
  const color = customColor(classId)
  const { light, dark } = builtinLook(classId) ?? (color ? palette[color] : pageLook)
  return { light, dark }
}

/** The style property with the colour of the class in graphs. */
export const classNodeColorVariable = (classId: string): string => {
  const builtin = builtinLook(classId)
  const color = builtin ? null : customColor(classId)
  return color ? `--color-${color}-500` : `--type-${(builtin ?? pageLook).type}-node`
}

/** The style classes that colour the icon of a class. */
export const classIconColor = (classId: string): string => {
  const builtin = builtinLook(classId)
  const color = builtin ? null : customColor(classId)
  return color ? palette[color].icon : `text-type-${(builtin ?? pageLook).type}`
}

export const chipClassOfColor = (color: string): string => palette[inPalette(color) ?? "gray"].chip

/** The style classes of an option's chip. Maturity and importance are scales with colours of their own. */
export const chipClassOfOption = (option: {
  readonly id: string
  readonly color: string
}): string => {
  const rating = ratingLevelOf(option.id)
  if (!rating) return chipClassOfColor(option.color)
  return `scale-chip scale-${rating.scale === "maturity" ? "m" : "s"}${rating.level}`
}
