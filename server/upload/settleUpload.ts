import { changesLanguage, languageOfAccount } from "../accounts/accountLanguage.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import { settleGuides } from "../guides/ownGuides.ts"
import { findStaleLinks, type StaleLinks, settleLinks } from "../links/redirects.ts"
import { offerTemplates } from "../store/officialTemplates.ts"
import { commitUpload, writeTogether } from "./commitUpload.ts"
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

function* writeUpload(upload: Upload, stale: readonly StaleLinks[]): Steps<void> {
  yield* settleLinks(upload, stale)
  yield
  reviveClasses(upload)
  yield
  watchDuplicates(upload)
  yield
  yield* commitUpload(upload)
  settleGuides(upload)
  followLanguage(upload)
}

/** The most rows of an atomic upload. The longest notes that people merge have some thousand lines. */
const mostAtomic = 10_000

/** Brings the trees, titles and links in order after all changes of an upload, and writes them. */
export function* settleUpload(upload: Upload): Steps<void> {
  const { rows, atomic } = upload
  keepMovedBranches(upload)
  yield* settleTrees(upload)
  yield* settleTitles(upload)
  const stale = yield* findStaleLinks(upload)
  if (!atomic) {
    yield* writeUpload(upload, stale)
    return
  }
  if (rows.changes("blocks").length + rows.changes("objects").length > mostAtomic) {
    throw new AtomicRefusal(0, "too_large")
  }
  yield
  yield* writeTogether(upload, writeUpload(upload, stale))
}
