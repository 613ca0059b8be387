/** The views of the notes page and of tags, which all devices of a space share. */
import { dataStore } from "#data/store/dataStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { type DatabaseView, parseStoredViews } from "#model/views/viewDefinitions.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"

const setting = { key: "views", scope: "space" } as const

/** By the key of the place; one that was never changed is missing. */
export const storedViewsStore = createStateStore<{
  readonly views: ReadonlyMap<string, readonly DatabaseView[]>
}>({ views: new Map() })

export const readStoredViews = async (): Promise<void> => {
  const { value } = await dataStore.getSetting(setting)
  storedViewsStore.setState({ views: parseStoredViews(value) })
}

/**
 * Writes the views of one place. The others are taken from what is stored: those in memory may be
 * older, and lack what this version couldn't read.
 */
export const writeScopeViews = async (
  scopeKey: string,
  views: readonly DatabaseView[],
): Promise<void> => {
  storedViewsStore.setState(state => ({ views: new Map(state.views).set(scopeKey, views) }))
  const { value } = await dataStore.getSetting(setting)
  const stored = parseJsonText(value)
  await dataStore.setSetting({
    ...setting,
    value: JSON.stringify({ ...(isRecord(stored) && stored), [scopeKey]: views }),
  })
}
