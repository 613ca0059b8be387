import { storedClassesStore } from "#data/rows/definitionStores.ts"
import type { ClassDefinition } from "#model/objects/classDefinitions.ts"
import { classDefinition } from "#model/objects/classRegistry.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"

/** As it is now, wherever it was changed. */
export const useClassDefinition = (classId: string): ClassDefinition | undefined =>
  useStateStore(storedClassesStore, () => classDefinition(classId))
