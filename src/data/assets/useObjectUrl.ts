import { useEffect, useState } from "react"
import { keepTrying } from "./keepTrying.ts"

interface ObjectUrl {
  readonly src: string
  readonly failed: boolean
}

/**
 * An address under which this page reaches a content, as long as the view is shown. The key says what
 * `read` reads; an empty one stands for nothing.
 */
export const useObjectUrl = (
  key: string,
  read: () => Promise<Blob>,
  triesAgain = true,
): ObjectUrl => {
  const [result, setResult] = useState({ key: "", src: "", failed: false })
  useEffect(() => {
    if (!key) return
    let src = ""
    let isWanted = true
    const show = async () => {
      try {
        const content = await read()
        if (!isWanted) return
        src = URL.createObjectURL(content)
        setResult({ key, src, failed: false })
      } catch (error) {
        if (isWanted) setResult({ key, src: "", failed: true })
        // The device that has it may still be sending it.
        if (triesAgain) throw error
      }
    }
    const giveUp = keepTrying(show)
    return () => {
      isWanted = false
      giveUp()
      if (src) URL.revokeObjectURL(src)
    }
  }, [key])
  // What was read for an earlier key is never shown for this one.
  return result.key === key ? result : { src: "", failed: false }
}
