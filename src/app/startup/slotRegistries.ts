import { registerPageSlots } from "#objects/page/PageSlots.tsx"
import { JournalTimeNav } from "#tasks/journal/JournalTimeNav.tsx"

/**
 * The note page, its outline, menus and the insertion of files know nothing of tasks, queries or
 * drawings: those register what they add. The tables are filled once, in this order, before the
 * application is drawn; an empty one means that there is nothing to add.
 */
const registrations: readonly (() => void)[] = [
  () => registerPageSlots({ timeNav: JournalTimeNav }),
]

export const fillSlotRegistries = (): void => {
  for (const register of registrations) register()
}
