import { changesLanguage, languageOfAccount } from "../accounts/accountLanguage.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import { settleGuides } from "../guides/ownGuides.ts"
import { findStaleLinks, settleLinks } from "../links/redirects.ts"
import { offerTemplates } from "../store/officialTemplates.ts"
import { commitUnit, commitUpload } from "./commitUpload.ts"
import { watchDuplicates } from "./datedDuplicates.ts"
import { keepMovedBranches } from "./deletedElsewhere.ts"
import { reviveClasses } from "./plainOps.ts"
import { settleTitles } from "./settleTitles.ts"
import { settleTrees } from "./settleTrees.ts"
import { AtomicRefusal, type Upload } from "./uploadSession.ts"

const followLanguage = (upload: Upload): void => {
  const { store, userId } = upload
  if (changesLanguage(upload)) {
    offerTemplates(store, userId, languageOfAccount(store, userId, []))
  }
}

/** The most rows of an atomic upload. The longest notes that people merge have some thousand lines. */
const mostAtomic = 10_000

/** Brings the trees, titles and links in order after all changes of an upload, and writes them. */
export function* settleUpload(upload: Upload): Steps<void> {
  const { rows, atomic } = upload
  yield* keepMovedBranches(upload)
  yield* settleTrees(upload)
  yield* settleTitles(upload)
  const count = rows.changes("blocks").length + rows.changes("objects").length
  if (atomic && count > mostAtomic) throw new AtomicRefusal(0, "too_large")
  yield* settleLinks(upload, yield* findStaleLinks(upload))
  yield* reviveClasses(upload)
  yield* watchDuplicates(upload)
  yield
  yield* atomic ? commitUnit(upload) : commitUpload(upload)
  yield* settleGuides(upload)
  followLanguage(upload)
}
