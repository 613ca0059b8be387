/** Blocks of text, which the shells for phones have a menu and a handle for. */
export const handledKinds: ReadonlySet<string | undefined> = new Set([
  undefined,
  "h1",
  "h2",
  "h3",
  "h4",
  "quote",
  "callout",
  "todo",
  "done",
  "numbered",
  "bullet",
  "code",
  "task",
])
