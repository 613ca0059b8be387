import { fileBadge } from "./fileBadge.ts"
import "./fileCard.css"

interface FileBadgeProps {
  readonly name: string
  readonly mime: string
}

/** A small sheet of paper with the type of the file. */
export const FileBadge = ({ name, mime }: FileBadgeProps) => {
  const { label, color } = fileBadge(name, mime)
  return (
    <span aria-hidden className="file-badge" style={{ backgroundColor: color }}>
      {label}
    </span>
  )
}
