import { type ReactNode, useLayoutEffect, useState } from "react"
import { Button } from "../controls/Button.tsx"

interface ClampedHitProps {
  readonly labels: { readonly expand: string; readonly collapse: string }
  readonly children: ReactNode
}

const limits = { tall: 204, clamped: 180 }

/** Cuts a tall outline short until somebody wants to read or write in it. */
export const ClampedHit = ({ labels, children }: ClampedHitProps) => {
  const [content, setContent] = useState<HTMLElement | null>(null)
  const [isTall, setTall] = useState(false)
  const [isExpanded, setExpanded] = useState(false)
  useLayoutEffect(() => {
    if (!content) return
    const observer = new ResizeObserver(() => setTall(content.scrollHeight > limits.tall))
    observer.observe(content)
    return () => observer.disconnect()
  }, [content])
  const isClamped = isTall && !isExpanded
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: It only notes that somebody writes in it. */}
      <div
        data-clamped-hit={isClamped ? "" : undefined}
        onFocus={() => setExpanded(true)}
        className={
          isClamped
            ? "overflow-hidden [mask-image:linear-gradient(to_bottom,black_65%,transparent)]"
            : undefined
        }
        style={isClamped ? { maxHeight: limits.clamped } : undefined}
      >
        <div ref={setContent}>{children}</div>
      </div>
      {isTall && (
        <Button
          look="quiet"
          size="sm"
          data-hit-toggle=""
          className="text-muted-foreground"
          onClick={() => setExpanded(!isExpanded)}
        >
          {isExpanded ? labels.collapse : labels.expand}
        </Button>
      )}
    </>
  )
}
