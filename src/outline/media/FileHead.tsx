import "./fileCard.css"
import type { ReactNode } from "react"
import type { BlockProps } from "#model/blocks/block.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { MediaMoreMenu } from "./MediaButtons.tsx"

// The colour and label of a file, chosen by its name and type

interface BadgeRule {
  readonly extensions: readonly string[]
  readonly mime: RegExp
  readonly color: string
}

/** The first rule that fits decides. */
const rules: readonly BadgeRule[] = [
  { extensions: ["pdf"], mime: /^application\/pdf$/, color: "#dc2626" },
  { extensions: ["doc", "docx"], mime: /msword|wordprocessingml/, color: "#2563eb" },
  { extensions: ["xls", "xlsx", "csv"], mime: /excel|spreadsheetml|csv/, color: "#16a34a" },
  { extensions: ["ppt", "pptx"], mime: /powerpoint|presentationml/, color: "#ea580c" },
  { extensions: ["zip", "rar", "7z"], mime: /zip|rar|7z/, color: "#6b7280" },
  {
    extensions: "mp3 m4a wav ogg oga aac flac opus aiff aif weba".split(" "),
    mime: /^audio\//,
    color: "#9333ea",
  },
]

const otherColor = "#6b7280"

export const fileBadge = (
  name: string,
  mime: string,
): { readonly label: string; readonly color: string } => {
  const extension = /\.([^.]+)$/.exec(name)?.[1]?.toLowerCase() ?? ""
  const type = mime.toLowerCase()
  const rule = rules.find(each => each.extensions.includes(extension) || each.mime.test(type))
  const label = [...extension].slice(0, 4).join("").toUpperCase()
  return { label: label || "FILE", color: rule?.color ?? otherColor }
}

interface FileBadgeProps {
  readonly name: string
  readonly mime: string
}

/** The icon of a file: a small sheet with its type. */
const FileBadge = ({ name, mime }: FileBadgeProps) => {
  const { label, color } = fileBadge(name, mime)
  return (
    <span aria-hidden className="file-badge" style={{ backgroundColor: color }}>
      {label}
    </span>
  )
}

interface FileHeadProps {
  readonly props: BlockProps | undefined
  readonly name: string
  /** Its size and length. */
  readonly facts: string
  /** Empty until the file can be read. */
  readonly src: string
  /** Further buttons, and whether the file has reached the server: in a line of its own that would move the page. */
  readonly children?: ReactNode
}

/** The first row of a file's card. */
export const FileHead = ({ props, name, facts, src, children }: FileHeadProps) => {
  const known = fileProps(props)
  return (
    <div className="file-head">
      <FileBadge name={known.name} mime={known.mime} />
      <span className="file-name" title={name}>
        {name}
      </span>
      <span className="file-facts">{facts}</span>
      {children}
      <MediaMoreMenu src={src} name={name} />
    </div>
  )
}

/** The properties of a file block as texts; missing ones are empty. */
export const fileProps = (props: BlockProps | undefined) => ({
  assetId: textOf(props?.assetId),
  name: textOf(props?.name),
  mime: textOf(props?.mime),
})
