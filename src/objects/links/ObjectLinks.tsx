/** The value of a property that links to other notes. */
import { X } from "lucide-react"
import { ClassIcon, classIconColor } from "#core/navigation/classLooks/classAppearance.tsx"
import { ObjectLink } from "#core/navigation/links/linkClicks.tsx"
import { findOrCreateTitled } from "#data/objects/byTitle.ts"
import { updateObjectFields } from "#data/objects/updateObject.ts"
import { toastFailure } from "#model/errors/issueText.ts"
import { translate } from "#model/i18n/translate.ts"
import { propertyLabel } from "#model/objects/classLabels.ts"
import { classDefinition, propertyTargets } from "#model/objects/classRegistry.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import type { ObjectProperty } from "#model/objects/propertyKinds.ts"
import { linkedObjectStates, unlinkObject } from "#model/objects/propertyLinks.ts"
import { linkedIdsOf, pickOption } from "#model/objects/propertyValues.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { MissingObjectChip } from "#shared/objectDisplay/LinkedObjects.tsx"
import { writePropertyValue } from "../properties/valueEditors.tsx"
import { ObjectPicker } from "./ObjectPicker.tsx"

interface ObjectChipProps {
  readonly id: string
  readonly onRemove?: () => void
}

/**
 * Reads the object from the store by its id, so a new title shows without help from the parent. An
 * id that isn't in the store draws nothing. Without `onRemove` the chip is a mere link with no
 * button.
 */
export const ObjectChip = ({ id, onRemove }: ObjectChipProps) => {
  const object = useOutlineStore(({ objects }) => objects.get(id))
  if (!object) return null
  const { title, objectClassId } = object
  return (
    <span data-object-chip={title} className="value-chip">
      <ClassIcon
        classId={objectClassId}
        className={`size-3.5 flex-none ${classIconColor(objectClassId)}`}
      />
      <ObjectLink objectId={id}>{title}</ObjectLink>
      {onRemove && (
        <button
          type="button"
          data-remove=""
          aria-label={translate("objectLink.remove", { v0: title })}
          onClick={onRemove}
        >
          <X aria-hidden />
        </button>
      )}
    </span>
  )
}

interface ObjectLinkPickerProps {
  readonly property: ObjectProperty
  readonly empty: boolean
  readonly exclude: readonly string[]
  readonly onAdd: (id: string) => void
  readonly onRemove: (id: string) => void
  /**
   * False takes away the row that makes a new note; existing ones can still be picked.
   */
  readonly create?: boolean
  readonly inDialog?: boolean
}

/**
 * Offers the objects of the property's target classes and reports picks through `onAdd` and
 * `onRemove`. It writes no link itself; only a new note is stored from here, before its id is
 * handed on.
 */
export const ObjectLinkPicker = ({
  property,
  empty,
  exclude,
  onAdd,
  onRemove,
  create = true,
  inDialog = false,
}: ObjectLinkPickerProps) => {
  const name = propertyLabel(property)
  const target = property.targetClassId
  // If the target class no longer exists, no new note can be made for it.
  const canCreate = create && classDefinition(target) !== undefined
  // The title may belong to a note that exists already, so the id is held against `exclude` before
  // it is added. A failure rejects, adds nothing and ends in a toast through the `catch` at
  // `onCreate`.
  const add = async (title: string) => {
    const { id } = await findOrCreateTitled(title, target)
    if (!exclude.includes(id)) onAdd(id)
  }
  return (
    <ObjectPicker
      empty={empty}
      hint={inDialog ? translate("objectLink.choose") : translate("objectLink.add", { name })}
      placeholder={translate("objectLink.searchOrCreate")}
      classIds={propertyTargets(property)}
      exclude={exclude}
      usage="modified"
      recentLabel={translate("objectLink.recent")}
      restLabel={translate("objectLink.all")}
      createLabel={title => translate("objectLink.create", { name: title })}
      single={!property.multiple}
      inDialog={inDialog}
      renderOption={({ title, objectClassId }) => (
        <>
          <ClassIcon classId={objectClassId} className={classIconColor(objectClassId)} />
          <span className="truncate">{title}</span>
        </>
      )}
      onPick={onAdd}
      onRemove={onRemove}
      onCreate={canCreate ? title => void add(title).catch(toastFailure) : undefined}
    />
  )
}

interface ObjectLinksValueProps {
  readonly object: ObjectRecord
  readonly property: ObjectProperty
}

/**
 * Shows the links of one property as chips, with a picker behind them. Drawing uses the rendered
 * `object`, while both writes start from the properties that are in the store at the time of the
 * press.
 */
export const ObjectLinksValue = ({ object, property }: ObjectLinksValueProps) => {
  const objects = useOutlineStore(state => state.objects)
  const ids = linkedIdsOf(object.properties, property)
  // Links of the kind "gone" get no chip but stay in `ids`. With three links, one of them gone,
  // there are two chips, while `exclude` below holds four ids: the three and the object's own.
  const shown = linkedObjectStates(ids, objects, object.properties.missingLinks).filter(
    ({ kind }) => kind !== "gone",
  )
  // The list can stay open over several picks, and the object may change meanwhile. Starting from
  // the rendered properties could undo such a change. If the object has left the store, the
  // rendered one has to do.
  const current = () => outlineStore.getState().objects.get(object.id) ?? object
  // Serves the chips as well as the picker, where pressing a chosen row takes the link away.
  const remove = (id: string) =>
    void updateObjectFields(object.id, {
      properties: unlinkObject(current().properties, property, id),
    })
  // `pickOption` works out the whole next value from the stored links and the new id, so they must
  // be read here and not taken from `ids`.
  const add = (id: string) => {
    const next = pickOption(linkedIdsOf(current().properties, property), property, id)
    void writePropertyValue(object, property, next)
  }
  // A property for a single link has the picker only while no chip is shown: with one link it is
  // hidden, and removing the chip brings it back. A link that is gone doesn't count, so it can be
  // followed by a new pick.
  return (
    <div data-object-select={property.id} className="flex min-w-0 flex-wrap items-center gap-1">
      {shown.map(({ kind, id, title }) =>
        kind === "missing" ? (
          <MissingObjectChip
            key={id}
            title={title}
            onRemove={() => remove(id)}
            removeLabel={text => translate("objectLink.remove", { v0: text })}
          />
        ) : (
          <ObjectChip key={id} id={id} onRemove={() => remove(id)} />
        ),
      )}
      {(property.multiple || !shown.length) && (
        <ObjectLinkPicker
          property={property}
          empty={!shown.length}
          exclude={[object.id, ...ids]}
          onAdd={add}
          onRemove={remove}
        />
      )}
    </div>
  )
}
