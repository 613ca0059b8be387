/** Events about what the user has done. The guides listen to them, and no data depends on them. */
export interface EventPayloads {
  "block.edited": {
    objectId: string
    blockId: string
    /**
     * Read when the event is raised, not when the block was written: false if the text was removed
     * before the caret left.
     */
    nonEmpty: boolean
    /**
     * Left out when no heading stands above the block, or when the nearest one names none of
     * these.
     */
    section?: "why" | "what" | "how" | "howGood"
  }
  "block.indented": { objectId: string; count: number }
  "object.created": { objectId: string; classId: string }
  "link.created": { objectId: string; targetId: string; createdTarget: boolean }
  "template.applied": { objectId: string; scope: "page" | "block" }
  "objects.merged": { targetId: string }
  "search.performed": { scope: "page" | "quick" }
  "peek.opened": { targetId: string }
  "tikz.inserted": { via: "language_menu" | "slash" }
  "tikz.failed": { reason: "nonAscii" | "timeout" | "load" | "tex" }
  "docMode.changed": { objectId: string; mode: "document" | "outline" }
  "export.completed": {
    format: "markdown" | "library" | "tree_png" | "tree_copy" | "tree_markdown"
  }
  "import.completed": { source: string }
  "graph.opened": { scope: "page" | "panel" }
  "journal.opened": { date: string }
  "tree.opened": Record<never, never>
  "timeZone.changed": { mode: "manual" | "auto" }
  "app.installed": Record<never, never>
  "guide.entry.shown": { guideId: string; trigger: "auto" | "whatsNew" }
  "guide.started": { guideId: string }
  "guide.completed": { guideId: string }
  "guide.dismissed": { guideId: string }
}

export type EventName = keyof EventPayloads

/**
 * The payload isn't tied to the name here, so a listener has to check the name before it reads a
 * field.
 */
export type EventListener = (
  name: EventName,
  payload: Readonly<Record<string, unknown>>,
  time: number,
) => void

/**
 * Each listener is wrapped in an object of its own. The same function added twice is therefore
 * called twice, and each remover takes away just its own entry.
 */
const listeners = new Set<{ readonly listener: EventListener }>()

/** Raises an event. A listener that fails doesn't disturb the caller. */
export const emitEvent = <Name extends EventName>(
  name: Name,
  payload: EventPayloads[Name],
): void => {
  // Taken once, so that all listeners of an event get the same time.
  const time = Date.now()
  // Goes through a copy: a listener added during an event first hears the next one, and one
  // removed meanwhile still hears this one.
  for (const { listener } of [...listeners]) {
    try {
      listener(name, payload, time)
    } catch (error) {
      console.error(`[events] ${name}`, error)
    }
  }
}

/** Returns the function that removes the listener. */
export const onAnyEvent = (listener: EventListener): (() => void) => {
  const entry = { listener }
  listeners.add(entry)
  return () => {
    listeners.delete(entry)
  }
}
