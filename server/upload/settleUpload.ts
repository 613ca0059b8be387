import { settleGuides } from "../guides/ownGuides.ts"
import { settleLinks } from "../links/redirects.ts"
import { commitUpload } from "./commitUpload.ts"
import { watchDuplicates } from "./datedDuplicates.ts"
import { keepMovedBranches } from "./movedBranches.ts"
import { reviveClasses } from "./plainOps.ts"
import { settleTitles } from "./settleTitles.ts"
import { settleTrees } from "./settleTrees.ts"
import type { Upload } from "./uploadSession.ts"

/** Makes one whole of all that an upload changed, and writes it. */
export const settleUpload = (upload: Upload): void => {
  keepMovedBranches(upload)
  settleTrees(upload)
  settleTitles(upload)
  settleLinks(upload)
  reviveClasses(upload)
  watchDuplicates(upload)
  commitUpload(upload)
  settleGuides(upload)
}
