/** Tell of notes whose text isn't on this device. */
import { CloudDownload, CloudOff } from "lucide-react"
import { useEffect } from "react"
import { missingMarks, rereadMarks } from "#data/bodies/bodyLoading.ts"
import { isUncachedWhileOffline, offlineStore, watchOffline } from "#data/bodies/offlineBodies.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useOutlineStore, useStateStore } from "#model/store/useOutlineStore.ts"
import { classNames } from "#shared/lib/classNames.ts"

interface OfflineMarkProps {
  readonly objectId: string
  readonly className?: string
}

const useIsPending = (objectId: string) =>
  useStateStore(rereadMarks, ({ ids }) => ids.has(objectId))

/** The mark beside titles in lists. */
export const OfflineUncachedMark = ({ objectId, className }: OfflineMarkProps) => {
  useLanguage()
  useEffect(watchOffline, [])
  const isUncached = useStateStore(offlineStore, state => isUncachedWhileOffline(state, objectId))
  const isPending = useIsPending(objectId)
  const isLoaded = useOutlineStore(({ trees }) => trees.has(objectId))
  if (!isUncached || (isLoaded && !isPending)) return null
  const label = translate("offlineLimits.uncachedMark")
  return (
    <span data-offline-uncached="" role="img" aria-label={label} title={label}>
      <CloudOff className={classNames("size-3.5 text-muted-foreground", className)} />
    </span>
  )
}

const useIsOffline = () => {
  useEffect(watchOffline, [])
  return useStateStore(offlineStore, ({ offline }) => offline)
}

/** Says why a shown note has no text, or lacks a part of it; null if it has all of it. */
export const useMissingText = (objectId: string): string | null => {
  useLanguage()
  const isOffline = useIsOffline()
  const isMissing = useStateStore(missingMarks, ({ ids }) => ids.has(objectId))
  if (!isMissing) return null
  return translate(isOffline ? "offlineLimits.uncachedNotice" : "errors.bodyNotCached")
}

/** A notice above the note, which stays until its text is there. */
export const OfflineUncachedNotice = ({ objectId, className }: OfflineMarkProps) => {
  const missing = useMissingText(objectId)
  const Icon = useIsOffline() ? CloudOff : CloudDownload
  if (!missing) return null
  return (
    <p
      role="status"
      data-offline-uncached-notice=""
      className={classNames("mb-2 flex gap-2 text-muted-foreground text-sm", className)}
    >
      <Icon aria-hidden className="mt-0.5" />
      {missing}
    </p>
  )
}
