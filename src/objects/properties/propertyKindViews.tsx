/**
 * How each kind of property is shown and edited: its icon, editor, table cell, and the field that
 * sets it for many objects. What a kind allows is in the model's `propertyKinds.ts`. For a new kind
 * the compiler asks for an entry in both.
 */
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
  Star,
  Tag,
  ThumbsUp,
  ToggleLeft,
  Type,
  Waypoints,
} from "lucide-react"
import type { ComponentType, ReactNode } from "react"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { isHttpUrl } from "#model/links/httpUrl.ts"
import {
  authorProperty,
  directorProperty,
  importanceProperty,
  maturityProperty,
  myRatingProperty,
  readingLogProperty,
  taskCompletedProperty,
  taskDateProperty,
  taskDeadlineProperty,
  taskRepeatProperty,
  yearProperties,
} from "#model/objects/builtinProperties.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import {
  isLabelProperty,
  isObjectProperty,
  type PropertyDefinition,
  type PropertyKind,
} from "#model/objects/propertyKinds.ts"
import { selectedOptions } from "#model/objects/propertyValues.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { LabelChip } from "#shared/objectDisplay/LabelChip.tsx"
import { LinkedObjects } from "#shared/objectDisplay/LinkedObjects.tsx"
import { readTypedNumber } from "#shared/objectDisplay/numberText.ts"
import { propertyValueText } from "#shared/objectDisplay/propertyText.ts"
import { AliasesEditor } from "../links/AliasesEditor.tsx"
import { ObjectLinksValue } from "../links/ObjectLinks.tsx"
import { TagsRow } from "../links/Tags.tsx"
import { LabelValue } from "./LabelValue.tsx"
import {
  CheckboxValue,
  DateValue,
  DescriptionValue,
  IterationValue,
  NumberValue,
  type PropertyValueProps,
  TextValue,
  TimeValue,
  UrlText,
  UrlValue,
} from "./valueEditors.tsx"

interface PropertyCellProps extends PropertyValueProps {
  readonly readOnly: boolean
  readonly titleOf: (id: string) => string
}

/** The field for a value that many objects get at once. */
interface TypedValue {
  readonly type: "text" | "date"
  readonly inputMode?: "decimal" | "url"
  readonly placeholder?: string
  /** Reads the typed text. If it isn't a valid value, the answer says why. */
  readonly read: (text: string) => { readonly value: unknown } | string
}

interface PropertyKindView {
  readonly icon: LucideIcon
  /** The icon when the property has several values. */
  readonly severalIcon?: LucideIcon
  /** The value below the object's title, where it can be edited. */
  readonly editor: (props: PropertyValueProps) => ReactNode
  /** The value in a table. Without this it is shown as text. */
  readonly cell?: (props: PropertyCellProps) => ReactNode
  /** Null for values that aren't typed: options, objects and checkboxes have their own controls. */
  readonly typed: TypedValue | null
}

const typedText: TypedValue = { type: "text", read: value => ({ value }) }

const propertyKindViews: Readonly<Record<PropertyKind, PropertyKindView>> = {
  text: { icon: Type, editor: props => <TextValue {...props} />, typed: typedText },
  number: {
    icon: Hash,
    editor: props => <NumberValue {...props} />,
    typed: {
      type: "text",
      inputMode: "decimal",
      read: text => {
        const read = readTypedNumber(text)
        return typeof read === "string" ? read : { value: read }
      },
    },
  },
  label: {
    icon: CircleDot,
    severalIcon: ListChecks,
    editor: ({ object, property }) =>
      isLabelProperty(property) && <LabelValue object={object} property={property} />,
    cell: ({ object, property, readOnly }) =>
      readOnly || !isLabelProperty(property) ? (
        selectedOptions(object.properties, property).map(option => (
          <LabelChip key={option.id} option={option} />
        ))
      ) : (
        <LabelValue plain object={object} property={property} />
      ),
    typed: null,
  },
  date: {
    icon: Calendar,
    editor: props => <DateValue {...props} />,
    typed: { type: "date", read: value => ({ value }) },
  },
  checkbox: {
    icon: ToggleLeft,
    editor: props => <CheckboxValue {...props} />,
    cell: ({ readOnly, titleOf: _, ...props }) =>
      readOnly ? <TextCell {...props} /> : <CheckboxValue {...props} />,
    typed: null,
  },
  url: {
    icon: Link2,
    editor: ({ object, property }) => (
      <UrlValue
        key={`${object.id}:${textOf(object.properties[property.id])}`}
        object={object}
        property={property}
      />
    ),
    cell: ({ object, property }) => {
      const value = textOf(object.properties[property.id])
      return value && <UrlText value={value} />
    },
    typed: {
      type: "text",
      inputMode: "url",
      placeholder: "https://",
      read: text => (isHttpUrl(text) ? { value: text } : translate("objectTypes.invalidUrl")),
    },
  },
  object: {
    icon: Waypoints,
    editor: ({ object, property }) =>
      isObjectProperty(property) && <ObjectLinksValue object={object} property={property} />,
    cell: ({ object, property, readOnly, titleOf }) => (
      <span className="truncate">
        <LinkedObjects
          object={object}
          property={property}
          plain={readOnly}
          {...(readOnly && { goneTitle: titleOf })}
        />
      </span>
    ),
    typed: null,
  },
  description: {
    icon: AlignLeft,
    editor: ({ object }) => <DescriptionValue object={object} />,
    typed: typedText,
  },
  aliases: {
    icon: AtSign,
    editor: ({ object }) => <AliasesEditor key={object.id} objectId={object.id} />,
    typed: null,
  },
  tags: { icon: Tag, editor: ({ object }) => <TagsRow object={object} />, typed: null },
  createdAt: {
    icon: Clock,
    editor: ({ object }) => <TimeValue time={object.createdAt} />,
    typed: null,
  },
  lastUpdated: {
    icon: Clock,
    editor: ({ object }) => <TimeValue time={object.lastUpdated} />,
    typed: null,
  },
  iteration: {
    icon: RefreshCw,
    editor: ({ object }) => <IterationValue object={object} />,
    typed: null,
  },
}

export const typedValueOf = (kind: PropertyKind): TypedValue | null => propertyKindViews[kind].typed

/** The value of a property below the object's title, where it can be edited. */
export const PropertyValue = (props: PropertyValueProps): ReactNode => {
  const { id, kind } = props.property
  const taskKey = taskPropertyEditorKey(id)
  if (!taskKey) return propertyKindViews[kind].editor(props)
  const Editor = taskPropertyRenderers[taskKey]
  return Editor ? <Editor {...props} /> : null
}

const TextCell = ({ object, property }: PropertyValueProps) => (
  <span className="truncate">{propertyValueText(object, property, useLanguage())}</span>
)

/** The value of a property in a table. */
export const PropertyCell = (props: PropertyCellProps): ReactNode => {
  const { cell } = propertyKindViews[props.property.kind]
  return cell ? cell(props) : <TextCell object={props.object} property={props.property} />
}

// Icons

const builtinIcons: ReadonlyMap<string, LucideIcon> = new Map([
  [maturityProperty.id, Sprout],
  [importanceProperty.id, Star],
  [authorProperty.id, PenLine],
  [directorProperty.id, Clapperboard],
  [readingLogProperty.id, BookOpen],
  [myRatingProperty.id, ThumbsUp],
  ...yearProperties.map(({ id }) => [id, Calendar] as const),
])

export const kindIcon = (kind: PropertyKind, multiple = false): LucideIcon => {
  const { icon, severalIcon = icon } = propertyKindViews[kind]
  return multiple ? severalIcon : icon
}

export const propertyIcon = ({ id, kind, multiple }: PropertyDefinition): LucideIcon =>
  builtinIcons.get(id) ?? kindIcon(kind, multiple)

// Some properties of tasks, such as dates and the repeat rule, have editors from the layer of the
// tasks

interface EditorProps {
  readonly object: ObjectRecord
  readonly property: PropertyDefinition
}

interface TaskPropertyEditors {
  readonly taskDate?: ComponentType<EditorProps>
  readonly taskCompleted?: ComponentType<EditorProps>
  readonly taskRepeat?: ComponentType<Pick<EditorProps, "object">>
}

const keys: ReadonlyMap<string, keyof TaskPropertyEditors> = new Map([
  [taskDateProperty.id, "taskDate"],
  [taskDeadlineProperty.id, "taskDate"],
  [taskCompletedProperty.id, "taskCompleted"],
  [taskRepeatProperty.id, "taskRepeat"],
])

const taskPropertyEditorKey = (propertyId: string): keyof TaskPropertyEditors | null =>
  keys.get(propertyId) ?? null

/** Set once by start-up. A property without its editor isn't shown. */
let taskPropertyRenderers: TaskPropertyEditors = {}

export const registerTaskPropertyEditors = (editors: TaskPropertyEditors): void => {
  taskPropertyRenderers = editors
}
