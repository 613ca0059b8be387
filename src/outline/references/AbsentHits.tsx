import { useEffect, useRef } from "react"
import { translate } from "#model/i18n/translate.ts"

interface AbsentHitsProps {
  readonly source: string
  readonly fetchSources: (ids: readonly string[]) => void
}

/** Stands for the hits in a note whose text isn't on this device, and has it fetched as it comes near. */
export const AbsentHits = ({ source, fetchSources }: AbsentHitsProps) => {
  const line = useRef<HTMLParagraphElement>(null)
  useEffect(() => {
    const observer = new IntersectionObserver(
      entries => entries.some(({ isIntersecting }) => isIntersecting) && fetchSources([source]),
      { rootMargin: "600px 0px" },
    )
    if (line.current) observer.observe(line.current)
    return () => observer.disconnect()
  }, [source, fetchSources])
  return (
    <p ref={line} data-absent-hits="" className="mt-1 text-muted-foreground">
      {translate("common.loading")}
    </p>
  )
}
