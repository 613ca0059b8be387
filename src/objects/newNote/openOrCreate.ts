import { navigateToObject } from "#core/navigation/routes/router.ts"
import { findOrCreateTitled } from "#data/objects/byTitle.ts"
import { toastFailure } from "#model/errors/toastFailure.ts"

/** Opens the note of that title, day or period, made if need be. */
export const openOrCreateTitled = async (title: string, classId: string): Promise<void> => {
  try {
    navigateToObject((await findOrCreateTitled(title, classId)).id)
  } catch (error) {
    toastFailure(error)
  }
}
