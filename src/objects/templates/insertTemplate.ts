/** Which templates can be inserted into an outline, and how one is. */

import type { InsertTarget } from "#data/assets/importFiles.ts"
import { officialTemplateFor, type TemplateChoice } from "#data/objects/definitionStores.ts"
import { byCreation } from "#data/objects/templateChoice.ts"
import { type BlockSpec, normalizePart, treeKey } from "#model/blocks/block.ts"
import { AppError } from "#model/errors/appError.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { classLabelWithUnit } from "#model/objects/classLabels.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { periodTemplateKey } from "#model/objects/templateKeys.ts"
import { dispatch, dispatchAndFocus, outlineStore } from "#model/store/outlineStore.ts"
import { plainKey } from "#model/titles/titleKeys.ts"

export interface TemplateInsertItem {
  readonly key: string
  readonly group: "block" | "page"
  /** A template key, or `block`. */
  readonly scope: string
  readonly choice: TemplateChoice
  readonly name: string
  readonly note: string
}

/** The official templates that make sense inside a note. */
const insertableTemplateKeys = [
  classIds.concept,
  periodTemplateKey("week"),
  periodTemplateKey("month"),
  classIds.okr,
]

export const templateInsertItems = (
  objects: Iterable<ObjectRecord>,
  query: string,
): TemplateInsertItem[] => {
  const own = [...objects]
    .filter(object => isLive(object) && object.objectClassId === classIds.template)
    .sort(byCreation)
    .flatMap(({ id, title, properties: { templateFor } }): TemplateInsertItem[] => {
      if (typeof templateFor !== "string") return []
      const isBlock = templateFor === "block"
      return [
        {
          key: id,
          group: isBlock ? "block" : "page",
          scope: templateFor,
          choice: id,
          name: title || translate("templates.myTemplate"),
          note: isBlock ? "" : classLabelWithUnit(templateFor),
        },
      ]
    })
  const official = insertableTemplateKeys.flatMap((scope): TemplateInsertItem[] => {
    const template = officialTemplateFor(scope)
    if (!template) return []
    return [
      {
        key: `official:${scope}`,
        group: "page",
        scope,
        choice: "official",
        name: template.name,
        note: translate("templateInsert.official"),
      },
    ]
  })
  const wanted = plainKey(query.trim())
  return [
    ...own.filter(({ group }) => group === "block"),
    ...official,
    ...own.filter(({ group }) => group === "page"),
  ].filter(({ name, note }) => plainKey(`${name}\n${note}`).includes(wanted))
}

/** Also into a note that the pane has left meanwhile; fails when the place itself is gone. */
export const insertTemplateAt = (
  target: InsertTarget,
  blocks: readonly BlockSpec[],
  /** False for whoever writes elsewhere by now. */
  takesCaret: boolean,
): void => {
  const { objects, trees, panes } = outlineStore.getState()
  const { id, pane, objectId, part, scope } = target
  const object = objects.get(objectId)
  if (!object || !isLive(object) || !trees.get(treeKey(objectId, part))?.blocks.has(id)) {
    throw new AppError("errors.insertTarget")
  }
  const shown = panes.get(pane)
  const isVisible =
    shown?.objectId === objectId && normalizePart(shown.part) === part && shown.scope === scope
  const op = { type: "insertTemplate", id, blocks } as const
  if (isVisible && takesCaret) dispatchAndFocus(op, null, pane)
  else dispatch(op, undefined, { objectId, part })
}
