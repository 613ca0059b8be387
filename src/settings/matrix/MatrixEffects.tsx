/** What only the matrix theme has: an intro once a day, and rain for those who rest in zen mode. */
import { useEffect, useState } from "react"
import { zenStore } from "#core/navigation/tabs/zen.ts"
import { themeStore } from "#core/navigation/theme/themeStore.ts"
import { usePref } from "#data/prefs/preference.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { usePrefersReducedMotion } from "#shared/lib/usePlatform.ts"
import { MatrixIntro } from "./MatrixIntro.tsx"
import { MatrixRain } from "./MatrixRain.tsx"
import { matrixRainPref, matrixThemeId } from "./matrixPrefs.ts"

const idleTime = 10_000

const signsOfLife = ["pointermove", "pointerdown", "keydown", "wheel"]

const MatrixRainTrigger = () => {
  const [isRaining, setRaining] = useState(false)
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const wait = () => {
      setRaining(false)
      clearTimeout(timer)
      timer = setTimeout(setRaining, idleTime, true)
    }
    wait()
    const listening = new AbortController()
    for (const type of signsOfLife) {
      addEventListener(type, wait, { capture: true, passive: true, signal: listening.signal })
    }
    return () => {
      listening.abort()
      clearTimeout(timer)
    }
  }, [])
  return isRaining ? <MatrixRain /> : null
}

export const MatrixEffects = () => {
  const isMatrix = useStateStore(themeStore, ({ theme }) => theme === matrixThemeId)
  const isZen = useStateStore(zenStore, ({ on }) => on)
  const wantsRain = usePref(matrixRainPref)
  const isCalm = usePrefersReducedMotion()
  return (
    <>
      <MatrixIntro />
      {isMatrix && isZen && wantsRain && !isCalm && <MatrixRainTrigger />}
    </>
  )
}
