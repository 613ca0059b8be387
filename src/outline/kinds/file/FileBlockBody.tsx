/*
 * Decides whether a file block shows a video player or the plain file card. The player reports
 * through onUnplayable when it can't show the video, and the state kept here then puts the card in
 * its place.
 */
import { useState } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { isVideoFile } from "#model/links/mediaFiles.ts"
import { fileProps } from "../../media/fileProps.ts"
import type { RowContext } from "../rowKind.ts"
import { FileBlock } from "./FileBlock.tsx"
import type { VideoFileViewProps } from "./VideoFileView.tsx"

const VideoFileView = lazyComponentKeepLoaded<VideoFileViewProps>(
  async () => (await import("./VideoFileView.tsx")).VideoFileView,
  <div className="aspect-video w-full rounded-md bg-muted" />,
)

/** A video that can be played, else the card of the file. */
export const FileBlockBody = ({ id, block: { props }, active }: RowContext) => {
  const { assetId } = fileProps(props)
  // Holds the id of the asset that failed and not just a flag, so a block that gets another file
  // tries the player again.
  const [unplayableId, setUnplayableId] = useState("")
  const isVideo = isVideoFile(props)
  if (!isVideo || unplayableId === assetId) {
    return <FileBlock props={props} blockId={id} unplayable={isVideo} />
  }
  return (
    <VideoFileView
      key={assetId}
      props={props}
      blockId={id}
      active={active}
      onUnplayable={() => setUnplayableId(assetId)}
    />
  )
}
