/** One call of an operation of the data store. */
export interface RequestRecord<Args = unknown> {
  readonly name: string
  readonly args: Args
}

/** They only wait or ask the server, so they neither wait for a turn nor hold one. */
export const queueBypassOperations: ReadonlySet<string> = new Set([
  "waitBody",
  "settleBody",
  "metaReady",
  "caughtUp",
  "searchBlocks",
  "searchGroups",
  "searchInObjects",
  "unlinkedMentions",
  "notePreviews",
  "calendarContent",
  "objectsWithNotesContent",
  "relatedNotes",
])

/**
 * These take their turns themselves. Most wait for note bodies between two reads, for up to half a
 * minute: what the user types in the meantime is saved. New objects share one turn.
 */
const operationsInSteps: ReadonlySet<string> = new Set([
  "createObject",
  "loadBlocks",
  "getBlocks",
  "backlinks",
  "blockBacklinks",
  "mergeSnapshot",
  "mergeObjects",
  "mergeHistory",
  "convertSnapshot",
  "convertApply",
])

let last: Promise<unknown> = Promise.resolve()

/**
 * Runs the work after all work that asked before, so that a read sees the writes before it. A
 * failure goes to whoever asked. Work that runs in a turn must not wait for another one.
 */
export const takeTurn = <Result>(work: () => Promise<Result>): Promise<Result> => {
  const result = last.then(work)
  last = result.catch(() => {})
  return result
}

export const dataStoreQueue = <Args, Result>(
  request: RequestRecord<Args>,
  run: (args: Args) => Promise<Result>,
): Promise<Result> => {
  const work = async () => run(request.args)
  const isFree = queueBypassOperations.has(request.name) || operationsInSteps.has(request.name)
  return isFree ? work() : takeTurn(work)
}
