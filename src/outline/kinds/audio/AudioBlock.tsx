/*
 * Shows a sound file as a card with its name, its facts and the browser's player. The outer
 * component only picks a key from the file's identity, and the inner one resolves the address and
 * holds the length. That length is unknown at first; once the player has read the metadata it is
 * stored, and the facts are drawn again with it.
 */
import { useState } from "react"
import { AssetUploadStatus } from "#data/assets/AssetUploadStatus.tsx"
import { useAssetUrl } from "#data/assets/useAssetUrl.ts"
import type { BlockProps } from "#model/blocks/block.ts"
import { translate } from "#model/i18n/translate.ts"
import { formatBytes } from "#model/links/mediaFiles.ts"
import { formatDuration } from "#model/links/videoLinks.ts"
import { FileHead, fileProps } from "#outline/media/FileHead.tsx"
import type { RowContext } from "../rowKind.ts"
import "./audio.css"

/** A sound file in the browser's own player. */
export const AudioBlock = ({ block: { props } }: RowContext) => {
  const { assetId, mime } = fileProps(props)
  // Another file or type gives another key, so React mounts a new card and the length of the
  // previous file can't linger.
  return <AudioCard key={`${assetId} ${mime}`} props={props} />
}

const AudioCard = ({ props }: { readonly props: BlockProps | undefined }) => {
  const { assetId, ...known } = fileProps(props)
  const { src, error } = useAssetUrl(props)
  // NaN stands for a length not yet known. The finite check below also leaves out Infinity, which
  // a player reports for a stream without an end.
  const [seconds, setSeconds] = useState(Number.NaN)
  const name = known.name || translate("mediaBlock.audio")
  const duration = Number.isFinite(seconds) ? formatDuration(seconds) : ""
  // Empty parts are dropped before joining, so no separator stands beside a missing length or
  // size.
  const facts = [duration, formatBytes(props?.bytes)].filter(Boolean).join(" · ")
  return (
    <div data-audio-block="" data-widget="">
      <div className="file-card">
        <FileHead props={props} name={name} facts={facts} src={src}>
          {assetId && <AssetUploadStatus ids={[assetId]} />}
        </FileHead>
        {/* biome-ignore lint/a11y/useMediaCaption: Recordings of one's own have no captions. */}
        <audio
          controls
          preload="metadata"
          src={src || undefined}
          aria-label={name}
          className="audio-player"
          onLoadedMetadata={event => setSeconds(event.currentTarget.duration)}
        />
      </div>
      <div className="file-status">
        {error && <p role="status">{translate("mediaBlock.missingFile")}</p>}
      </div>
    </div>
  )
}
