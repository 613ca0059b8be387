/** Templates that can be inserted into an outline, and inserting them. */

import type { InsertTarget } from "#data/assets/importFiles.ts"
import { officialTemplateFor, type TemplateChoice } from "#data/objects/definitionStores.ts"
import { byCreation } from "#data/objects/templateChoice.ts"
import { type BlockSpec, normalizePart, treeKey } from "#model/blocks/block.ts"
import { AppError } from "#model/errors/appError.ts"
import { textFinder } from "#model/find/searchTerms.ts"
import { translate } from "#model/i18n/translate.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { classLabelWithUnit } from "#model/objects/classLabels.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { periodTemplateKey } from "#model/objects/templateKeys.ts"
import { dispatch, dispatchAndFocus, outlineStore } from "#model/store/outlineStore.ts"

export interface TemplateInsertItem {
  /**
   * Unique in the list: the id of the user's own template, or `official:` and the scope.
   */
  readonly key: string
  readonly group: "block" | "page"
  /** A template key, or `block` for a block template. */
  readonly scope: string
  /**
   * The id of the user's own template, or "official". In the second case the scope is needed too,
   * to tell which official template is meant.
   */
  readonly choice: TemplateChoice
  readonly name: string
  readonly hint: string
}

/** Official templates that are useful inside a note. */
const insertableTemplateKeys = [
  classIds.concept,
  periodTemplateKey("week"),
  periodTemplateKey("month"),
  classIds.okr,
]

/**
 * Lists the user's block templates first, then the official ones, then the user's templates for
 * notes. The query is applied last and keeps this order.
 */
export const templateInsertItems = (
  objects: Iterable<ObjectRecord>,
  query: string,
): TemplateInsertItem[] => {
  const own = [...objects]
    .filter(object => isLive(object) && object.objectClassId === classIds.template)
    .sort(byCreation)
    .flatMap(({ id, title, properties: { templateFor } }): TemplateInsertItem[] => {
      // Without a text in templateFor there is no telling what the template is for, so it is left
      // out.
      if (typeof templateFor !== "string") return []
      const isBlock = templateFor === "block"
      return [
        {
          key: id,
          group: isBlock ? "block" : "page",
          scope: templateFor,
          choice: id,
          name: title || translate("templates.myTemplate"),
          hint: isBlock ? "" : classLabelWithUnit(templateFor),
        },
      ]
    })
  const official = insertableTemplateKeys.flatMap((scope): TemplateInsertItem[] => {
    const template = officialTemplateFor(scope)
    // A key without an official template adds no item.
    if (!template) return []
    return [
      {
        key: `official:${scope}`,
        group: "page",
        scope,
        choice: "official",
        name: template.name,
        hint: translate("templateInsert.official"),
      },
    ]
  })
  // The hint is searched too, so a template for notes is also found by the label of its type.
  // Block templates have an empty hint and are found by name.
  const isFound = textFinder(query)
  return [
    ...own.filter(({ group }) => group === "block"),
    ...official,
    ...own.filter(({ group }) => group === "page"),
  ].filter(({ name, hint }) => isFound(`${name}\n${hint}`))
}

/**
 * Inserts the blocks, even if the pane shows another note by now. Fails if the place itself no
 * longer exists.
 */
export const insertTemplateAt = (
  target: InsertTarget,
  blocks: readonly BlockSpec[],
  /** False if the user is writing elsewhere by now. */
  takesCaret: boolean,
): void => {
  // Read at the moment of inserting, since the note, its lines and the pane may have changed after
  // the target was chosen.
  const { objects, trees, panes } = outlineStore.getState()
  const { id, pane, objectId, part, scope } = target
  const object = objects.get(objectId)
  // The note must exist and be live, its tree must be loaded, and the block must still be in it.
  // Checking this first means that nothing is dispatched for a place that is gone.
  if (!object || !isLive(object) || !trees.get(treeKey(objectId, part))?.blocks.has(id)) {
    throw new AppError("errors.insertTarget")
  }
  const shown = panes.get(pane)
  // The same note can be open at another part or scope, so all three must match. The part of the
  // pane is normalized before comparing, while the part of the target is taken as it is and must
  // already have that form.
  const isVisible =
    shown?.objectId === objectId && normalizePart(shown.part) === part && shown.scope === scope
  const op = { type: "insertTemplate", id, blocks } as const
  // The caret moves only if the place is on screen and the user isn't writing elsewhere. Otherwise
  // the operation is addressed by note and part: if the pane has gone from note A to note B, the
  // blocks still go into A.
  if (isVisible && takesCaret) dispatchAndFocus(op, null, pane)
  else dispatch(op, undefined, { objectId, part })
}
