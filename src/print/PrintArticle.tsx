/*
 * Lays out a note for paper from a model that was prepared beforehand: cover, icon, title and
 * properties first, then the sections of blocks. Objects come from the store, and together with
 * the assets and embeds they go into a context, from which the components further down read them.
 * A note that is itself a database also gets its table, between the properties and the sections.
 */
import { shownViews } from "#collections/views/shownViews.ts"
import { currentLanguage } from "#model/i18n/translate.ts"
import { coverPresets } from "#model/links/iconsAndCovers.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { PrintImage, PrintOutline } from "./PrintBlock.tsx"
import { PrintDatabase } from "./PrintDatabase.tsx"
import { PrintContextProvider } from "./printContext.ts"
import type { PrintDocumentModel } from "./printDocument.ts"
import "./print.css"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"

const PrintCover = ({ cover }: { readonly cover: NonNullable<PrintDocumentModel["cover"]> }) => {
  // A cover is either a named preset, drawn as a CSS background, or a picture. The light variant
  // is used whatever the theme of the app. An unknown name leaves the background unset, but the
  // box is still drawn.
  if ("preset" in cover) {
    const background = coverPresets.find(({ name }) => name === cover.preset)?.light
    return <div className="print-cover" style={{ background }} />
  }
  // `y` is a percentage from the top: 30 gives "50% 30%", centred across and a little above the
  // middle.
  return (
    <div className="print-cover">
      <PrintImage props={cover} alt="" style={{ objectPosition: `50% ${cover.y}%` }} />
    </div>
  )
}

interface PrintArticleProps {
  readonly model: PrintDocumentModel
  /**
   * From asset ids to image sources. A picture whose id isn't in here is left out.
   */
  readonly assets: ReadonlyMap<string, string>
}

/** The whole note as it is printed. */
export const PrintArticle = ({ model, assets }: PrintArticleProps) => {
  const objects = useOutlineStore(state => state.objects)
  const { noteId, cover, icon, title, properties, sections, embeds, layout } = model
  const context = { noteId, objects, assets, embeds, documentLayout: layout === "document" }
  // The note may be missing from the store; then no database is drawn, and the rest still prints
  // from the model.
  const note = objects.get(noteId)
  const database = note?.objectClassId === classIds.database ? note : null
  return (
    <PrintContextProvider value={context}>
      <article lang={currentLanguage()}>
        {cover && <PrintCover cover={cover} />}
        {icon && <div className="print-icon">{icon}</div>}
        <h1 lang={textLanguageHint(title)}>{title}</h1>
        {properties.length > 0 && (
          <table className="print-properties">
            <tbody>
              {properties.map(({ name, value }, index) => (
                <tr key={index}>
                  <th scope="row">{name}</th>
                  <td lang={textLanguageHint(value)}>{value}</td>
                </tr>
              ))}
            </tbody>
          </table>
        )}
        {database && <PrintDatabase object={database} viewId={shownViews.get(noteId) ?? null} />}
        {sections.map(({ part, blocks }) => (
          <section key={part}>
            {part !== "notes" && <h2 className="print-part">{part}</h2>}
            <PrintOutline blocks={blocks} />
          </section>
        ))}
      </article>
    </PrintContextProvider>
  )
}
