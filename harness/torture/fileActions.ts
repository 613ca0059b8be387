/** Random actions with files in notes, and with exports and imports. */
import { todayString } from "#model/dates/timeZone.ts"
import { folderOf, type ImportFile, uploadPackage } from "../importPackages.ts"
import { unlessRefused } from "./noteActions.ts"
import type { User } from "./user.ts"
import { placeOf, type UserAction } from "./writingActions.ts"

/**
 * Picks the target from the place before the file is stored, and does nothing if there is no place
 * or no target for media. The block is inserted only after the file's props are known, since it is
 * built from them.
 */
const attach: UserAction = async user => {
  const { data, random } = user
  const place = placeOf(user)
  const target = place && data.mediaTarget(place.id, place.pane)
  if (!target) return
  // Repeating a random number makes files of different content and size. If 123456789 and 2999 are
  // drawn, the text is 3000 copies of ten characters, so 30,000 bytes.
  const text = `${random.below(1e9)} `.repeat(1 + random.below(5000))
  const file = await data.fileAssetProps(new File([text], "notes.txt", { type: "text/plain" }))
  await unlessRefused(user, async () => {
    user.write("attaches a file", word => {
      // The word stands only in the file's name, so a search for it has to read the props of
      // blocks and not just their content.
      const props = { ...file, name: `${word}.txt` }
      data.insertMediaBlocks(target, [{ kind: "file", content: [], props }])
      return true
    })
  })
}

// Packages

interface Job {
  readonly id: string
  readonly status: string
}

/**
 * The table's name is put into the SQL text because a parameter can't stand for it. The type
 * admits just these two names. Without a job there is no row, which the callers allow for.
 */
const lastJob = ({ data }: User, table: "import_jobs" | "export_jobs") =>
  data.syncDatabase.getOptional<Job>(
    `SELECT id, status FROM ${table} ORDER BY created_at DESC LIMIT 1`,
  )

const exportLibrary: UserAction = user => unlessRefused(user, user.data.startLibraryExport)

/**
 * The author of words in imports. They only exist in the name of the package until the import is
 * done.
 */
export const importAuthor = "import"

const newPackage = async ({ lives }: User): Promise<ImportFile> => {
  const words = [1, 2, 3].map(() => lives.create(importAuthor))
  const [title, line, day] = words
  const content = await folderOf("obsidian", {
    [`Idea ${title}.md`]: "---\ntags: [work]\n---\nSee [[Plan]] #home\n",
    "Read later.md": `- one\n  - two ${line}\n  - [[Idea ${title}]]\n`,
    [`Journal/${todayString()}.md`]: `met ${day}`,
  })
  // All three words must be in the file name: `lostWords` counts an imported word as expected only
  // if the name of a finished import contains it.
  return { source: "obsidian", fileName: `${words.join(" ")}.zip`, content }
}

const ownPackage = async ({ data }: User, { id }: Job): Promise<ImportFile> => {
  const answer = await data.plainFetch(`/api/exports/${id}/package`)
  // A status such as 503 gives a message that `importNotes` matches and throws again, while it
  // ignores a 404.
  if (!answer.ok) throw new Error(`the package answered ${answer.status}`)
  const content = Buffer.from(await answer.arrayBuffer())
  return { source: "plenk-os", fileName: "library.zip", content }
}

/** Continues the last import, even if another device has begun it. */
const importNotes: UserAction = async user => {
  const { data, random } = user
  const job = await lastJob(user, "import_jobs")
  if (job?.status === "ready") return unlessRefused(user, () => data.confirmImport(job.id))
  if (job?.status === "uploading") return unlessRefused(user, () => data.cancelImport(job.id))
  // A new package is uploaded only if there is no job or the last one is done. Any other status
  // ends the action here.
  if (job && job.status !== "done") return
  const done = await lastJob(user, "export_jobs")
  try {
    const isOwn = done?.status === "done" && random.next() < 0.5
    const file = await (isOwn ? ownPackage(user, done) : newPackage(user))
    await uploadPackage(data.plainFetch, file)
  } catch (error) {
    // Fails without a connection, or if another device was faster.
    if (/answered 5/.test(String(error))) throw error
  }
}

export const fileActions: readonly (readonly [UserAction, number])[] = [
  [attach, 5],
  [exportLibrary, 1],
  [importNotes, 4],
]
