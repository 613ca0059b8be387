import { openInPanel } from "#core/navigation/tabs/panel.ts"
import { translate } from "#model/i18n/translate.ts"
import type { TitleConflict } from "#model/titles/titleConflicts.ts"

/** What stands in the way of a name. The object that has it opens beside the one being named. */
export const NameConflicts = ({ conflicts }: { readonly conflicts: readonly TitleConflict[] }) => (
  <ul data-name-conflicts="" className="grid gap-0.5">
    {conflicts.map(({ kind, name, objectId, title }) => (
      <li key={`${kind}:${name}:${objectId}`} className="flex flex-wrap gap-x-2">
        {translate(`nameConflicts.${kind}`, { name, title })}
        {(kind === "title" || kind === "alias") && (
          <button
            type="button"
            className="font-medium underline underline-offset-4"
            onClick={() => openInPanel(objectId)}
          >
            {translate("nameConflicts.view")}
          </button>
        )}
      </li>
    ))}
  </ul>
)
