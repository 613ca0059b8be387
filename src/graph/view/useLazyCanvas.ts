/** Loads the deep graph with its large renderer when it is first needed. */
import { useEffect, useState } from "react"

type DeepCanvas = typeof import("../canvas3d/GlobalCanvas3D.tsx")["default"]

let pending: Promise<DeepCanvas> | null = null
let loaded: DeepCanvas | null = null

const load = async (): Promise<DeepCanvas> => {
  try {
    loaded = (await import("../canvas3d/GlobalCanvas3D.tsx")).default
    return loaded
  } finally {
    // After a failure, the next call tries again.
    pending = null
  }
}

export const loadDeepCanvas = (): Promise<DeepCanvas> => {
  pending ??= load()
  return pending
}

interface DeepCanvasState {
  /** Null until the component has loaded. */
  readonly DeepCanvas: DeepCanvas | null
  readonly failure: { readonly error: unknown } | null
}

export const useLazyCanvas = (isWanted: boolean): DeepCanvasState => {
  const [result, setResult] = useState<DeepCanvasState>({ DeepCanvas: loaded, failure: null })
  useEffect(() => {
    if (!isWanted || loaded) return
    let isThere = true
    const answer = (state: DeepCanvasState) => {
      if (isThere) setResult(state)
    }
    loadDeepCanvas().then(
      DeepCanvas => answer({ DeepCanvas, failure: null }),
      (error: unknown) => answer({ DeepCanvas: null, failure: { error } }),
    )
    return () => {
      isThere = false
    }
  }, [isWanted])
  return { DeepCanvas: loaded, failure: isWanted ? result.failure : null }
}
