import type { CSSProperties } from "react"
import { isGuideStepDone } from "#guides/guidesStore.ts"
import type { BlockProps, BlockSpec } from "#model/blocks/block.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { currentLanguage } from "#model/i18n/translate.ts"
import { httpSrc } from "#model/links/httpUrl.ts"
import { coverPresets } from "#model/links/iconsAndCovers.ts"
import { displayWidthOf } from "#model/links/mediaFiles.ts"
import { useOutlineStore } from "#model/store/useOutlineStore.ts"
import { taskLinkTarget, taskStatusOf } from "#model/tasks/taskModel.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"
import { PrintBlock } from "./PrintBlock.tsx"
import { type PrintContext, PrintContextProvider, usePrintContext } from "./printContext.ts"
import type { Objects, PrintDocumentModel } from "./printDocument.ts"
import "./print.css"

interface PrintImageProps {
  readonly props: BlockProps | undefined
  readonly alt: string
  readonly className?: string
  readonly style?: CSSProperties
}

/** A picture of the notes or of the web; nothing where it couldn't be read. */
export const PrintImage = ({ props, alt, ...look }: PrintImageProps) => {
  const { assets } = usePrintContext()
  const src = props?.assetId ? assets.get(String(props.assetId)) : httpSrc(props)
  return src ? <img src={src} alt={alt} width={displayWidthOf(props)} {...look} /> : null
}

/** Each run of numbered blocks counts from 1. */
const numbersOf = (blocks: readonly BlockSpec[]): number[] => {
  let last = 0
  return blocks.map(({ kind }) => (last = kind === "numbered" ? last + 1 : 0))
}

/** A task that is no object yet is still to be done. */
const isTaskDone = (content: InlineContent, objects: Objects): boolean => {
  const task = objects.get(taskLinkTarget(content) ?? "")
  return task !== undefined && taskStatusOf(task) === "done"
}

const isStepDone = ({ guide, step }: BlockProps = {}): boolean =>
  typeof guide === "string" && typeof step === "string" && isGuideStepDone(guide, step)

const markerOf = (
  { kind, content, props }: BlockSpec,
  number: number,
  { objects, documentLayout }: Pick<PrintContext, "objects" | "documentLayout">,
): string => {
  switch (kind) {
    case "numbered":
      return `${number}.`
    case "todo":
      return "☐"
    case "guideStep":
      return isStepDone(props) ? "☑" : "☐"
    case "done":
      return "☑"
    case "task":
      return isTaskDone(content, objects) ? "☑" : "☐"
    default:
      return documentLayout && kind !== "bullet" ? "" : "•"
  }
}

/** Blocks with everything under them; folded ones are open. */
export const PrintOutline = ({ blocks }: { readonly blocks: readonly BlockSpec[] }) => {
  const context = usePrintContext()
  if (!blocks.length) return null
  const numbers = numbersOf(blocks)
  return (
    <ul className="print-outline">
      {blocks.map((block, index) => {
        const { kind, content, children } = block
        const marker = markerOf(block, numbers[index]!, context)
        return (
          <li key={index} className="print-block">
            <div className="print-line" data-kind={kind}>
              {marker && (
                <span aria-hidden className="print-marker">
                  {marker}
                </span>
              )}
              <div
                className="print-content"
                lang={kind === "code" ? undefined : textLanguageHint(contentPlainText(content))}
              >
                <PrintBlock block={block} />
              </div>
            </div>
            {kind !== "tabs" && children && <PrintOutline blocks={children} />}
          </li>
        )
      })}
    </ul>
  )
}

const PrintCover = ({ cover }: { readonly cover: NonNullable<PrintDocumentModel["cover"]> }) => {
  if ("preset" in cover) {
    const background = coverPresets.find(({ name }) => name === cover.preset)?.light
    return <div className="print-cover" style={{ background }} />
  }
  return (
    <div className="print-cover">
      <PrintImage props={cover} alt="" style={{ objectPosition: `50% ${cover.y}%` }} />
    </div>
  )
}

interface PrintArticleProps {
  readonly model: PrintDocumentModel
  readonly assets: ReadonlyMap<string, string>
}

/** The whole copy of a note for paper. */
export const PrintArticle = ({ model, assets }: PrintArticleProps) => {
  const objects = useOutlineStore(state => state.objects)
  const { noteId, cover, icon, title, properties, sections, embeds, layout } = model
  const context = { noteId, objects, assets, embeds, documentLayout: layout === "document" }
  return (
    <PrintContextProvider value={context}>
      <article lang={currentLanguage()}>
        {cover && <PrintCover cover={cover} />}
        {icon && <div className="print-icon">{icon}</div>}
        <h1>{title}</h1>
        {properties.length > 0 && (
          <table className="print-properties">
            <tbody>
              {properties.map(({ name, value }, index) => (
                <tr key={index}>
                  <th scope="row">{name}</th>
                  <td>{value}</td>
                </tr>
              ))}
            </tbody>
          </table>
        )}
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
