import { translate } from "#model/i18n/translate.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"

/** What a link says of its object beside the title: whether it is gone, and where to. */
export const missingReason = (object: ObjectRecord | undefined): string | undefined => {
  if (!object) return translate("mediaBlock.objectNotFound")
  return isLive(object) ? undefined : translate("refs.inTrash")
}
