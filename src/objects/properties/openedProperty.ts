/** The property to which a menu has led. Its note shows it even if it is empty, with its editor open. */
import { setPropertiesToggled } from "#data/prefs/editorPrefs.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"

interface OpenedProperty {
  readonly objectId: string | null
  readonly propertyId: string | null
}

const none: OpenedProperty = { objectId: null, propertyId: null }

const openedPropertyStore = createStateStore(none)

export const openProperty = (objectId: string, propertyId: string): void => {
  setPropertiesToggled(objectId, false)
  openedPropertyStore.setState({ objectId, propertyId })
}

export const closeProperty = (objectId: string): void => {
  if (openedPropertyStore.getState().objectId === objectId) openedPropertyStore.setState(none)
}

export const useOpenedProperty = (ofObject: string): string | null =>
  useStateStore(openedPropertyStore, ({ objectId, propertyId }) =>
    objectId === ofObject ? propertyId : null,
  )
