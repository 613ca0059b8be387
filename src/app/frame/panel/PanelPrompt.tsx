/*
 * Draws the message for a view with nothing to show: a title and a text about the graph walk on
 * `/graph`, elsewhere one text containing the view's name in lower case.
 */
import { translate } from "#model/i18n/translate.ts"

interface PanelPromptProps {
  readonly path: string
  /** The name of the view that has nothing to show. */
  readonly view: string
}

export const PanelPrompt = ({ path, view }: PanelPromptProps) => (
  <div className="grid gap-1.5 px-6 py-14 text-center text-balance text-muted-foreground">
    {path === "/graph" ? (
      <>
        <p className="font-medium text-foreground">{translate("graphView.brainWalkTitle")}</p>
        <p>{translate("graphView.brainWalkPanelPrompt")}</p>
      </>
    ) : (
      <p>{translate("messages.graphPrompt", { view: view.toLowerCase() })}</p>
    )}
  </div>
)
