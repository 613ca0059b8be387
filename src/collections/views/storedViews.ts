/** The views of the notes page and of tags, which all devices of a space share. */
import { dataStore } from "#data/store/dataStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { type DatabaseView, parseStoredViews } from "#model/views/viewDefinitions.ts"

const setting = { key: "views", scope: "space" } as const

/** By the key of the place; one that was never changed is missing. */
export const storedViewsStore = createStateStore<{
  readonly views: ReadonlyMap<string, readonly DatabaseView[]>
}>({ views: new Map() })

/** Reads again when something changed meanwhile, as the answer may be older than that. */
export const readStoredViews = async (): Promise<void> => {
  const before = storedViewsStore.getState().views
  const { value } = await dataStore.getSetting(setting)
  if (storedViewsStore.getState().views !== before) return readStoredViews()
  storedViewsStore.setState({ views: parseStoredViews(value) })
}

/** Writes the views of one place, and leaves those of the others as they are stored. */
export const writeScopeViews = async (
  scopeKey: string,
  views: readonly DatabaseView[],
): Promise<void> => {
  const before = storedViewsStore.getState().views
  storedViewsStore.setState({ views: new Map(before).set(scopeKey, views) })
  await dataStore.setSetting({
    ...setting,
    value: JSON.stringify({ [scopeKey]: views }),
    seen: JSON.stringify({ [scopeKey]: before.get(scopeKey) }),
  })
}
