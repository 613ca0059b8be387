/** Effects of the matrix theme: an intro once a day, and rain while the user rests in zen mode. */
import { useEffect, useRef, useState } from "react"
import { zenStore } from "#core/navigation/tabs/zen.ts"
import { themeStore } from "#core/navigation/theme/themeStore.ts"
import { usePref } from "#data/prefs/preference.ts"
import { translate } from "#model/i18n/translate.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { prefersReducedMotion } from "#shared/lib/platform.ts"
import { usePrefersReducedMotion } from "#shared/lib/usePlatform.ts"
import {
  matrixRainPref,
  matrixThemeId,
  rememberMatrixIntro,
  shouldShowMatrixIntro,
} from "./matrixPrefs.ts"

/**
 * 45 consecutive half-width characters, from 0xff71 to 0xff9d.
 */
const katakana = Array.from({ length: 45 }, (_, index) => String.fromCharCode(0xff71 + index))
/**
 * Spreading the string splits it into single characters, so each entry is one glyph.
 */
const matrixGlyphs = [...katakana, ..."0123456789Z:.=*+-<>¦"]

/**
 * Font size and also the width and height of a grid cell, in CSS pixels.
 */
const size = 18
/**
 * Least time between two drawn steps, in milliseconds, so the rain falls at about the same pace on
 * fast displays.
 */
const frameTime = 55
const fadeTime = 2000

const randomGlyph = (): string => matrixGlyphs[Math.floor(Math.random() * matrixGlyphs.length)]!

/** Returns a function that stops the rain. */
const startRain = (canvas: HTMLCanvasElement): (() => void) => {
  const context = canvas.getContext("2d")
  // Without a context there is nothing to stop, but the caller still gets a function to use as its
  // cleanup.
  if (!context) return () => {}
  /** How far each column has fallen, in rows. */
  let rows: number[] = []
  // Runs at the start and after every resize. Setting the canvas size clears it and resets the
  // context, so scale doesn't add up, and font and alignment must be set again.
  const begin = () => {
    canvas.width = innerWidth * devicePixelRatio
    canvas.height = innerHeight * devicePixelRatio
    context.scale(devicePixelRatio, devicePixelRatio)
    context.font = `${size}px "Share Tech Mono", monospace`
    context.textAlign = "center"
    // Rounded up so that the right edge is covered: 1000 / 18 gives 56 columns.
    const columns = Math.ceil(innerWidth / size)
    // Columns start 0 to 59 rows above the top edge, so they come into view at different times.
    rows = Array.from({ length: columns }, () => -Math.floor(Math.random() * 60))
  }
  // Draws one step of a column and returns its next row, which draw stores through map.
  const drawColumn = (row: number, column: number): number => {
    const x = size * column + size / 2
    const y = row * size
    context.fillStyle = "#0d9a38"
    // The cell above held the bright head in the last step. It is painted over in dark green,
    // which makes the trail.
    context.fillText(randomGlyph(), x, y - size)
    context.fillStyle = "#d6ffe0"
    context.fillText(randomGlyph(), x, y)
    // Below the bottom edge a column has a 2.5% chance per step to start again, about 40 steps on
    // average, so columns don't return together.
    return y > innerHeight && Math.random() > 0.975 ? 0 : row + 1
  }
  let lastDrawn = 0
  let frame = 0
  const draw = (time: number) => {
    // Requested before the early return, or the loop would end at the first skipped frame. It also
    // keeps frame at the pending id, which the stop function cancels.
    frame = requestAnimationFrame(draw)
    if (time - lastDrawn < frameTime) return
    lastDrawn = time
    // A translucent layer in every frame, below which the earlier letters fade.
    context.fillStyle = "rgb(1 5 1 / 14%)"
    // Each layer leaves 86% of what is below it, so after ten steps about 22% of a letter's
    // brightness remains.
    context.fillRect(0, 0, innerWidth, innerHeight)
    rows = rows.map(drawColumn)
  }
  begin()
  frame = requestAnimationFrame(draw)
  addEventListener("resize", begin)
  return () => {
    cancelAnimationFrame(frame)
    removeEventListener("resize", begin)
  }
}

/** The rain is shown around the note, not on top of it. */
const MatrixRain = () => {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    canvas.current!.animate({ opacity: [0, 1] }, fadeTime)
    // The stop function becomes the effect's cleanup, so unmounting ends the loop and the resize
    // listener.
    return startRain(canvas.current!)
  }, [])
  return (
    <canvas
      ref={canvas}
      aria-hidden
      data-matrix-rain=""
      className="pointer-events-none fixed inset-0 z-44 size-full"
      style={{
        maskImage: "radial-gradient(ellipse 46% 52% at center, transparent 55%, black 88%)",
      }}
    />
  )
}

const typedLine = "Wake up, you..."
const otherLines = ["Your notes kept watch.", "Follow the links."]

/**
 * For the whole line: 900 / 15 characters is 60 ms for each.
 */
const typingTime = 900
/**
 * Counted from the start, so the finished text stays for about 900 ms.
 */
const shownTime = 1800
const clickDelay = 500

/** If the user has already pressed something, they may be writing, and the intro isn't shown. */
const isAlone = (): boolean => !navigator.userActivation?.hasBeenActive

const MatrixIntro = () => {
  const [isShown, setShown] = useState(() => isAlone() && shouldShowMatrixIntro())
  const [typed, setTyped] = useState(() => (prefersReducedMotion() ? typedLine.length : 0))
  useEffect(() => {
    if (!isShown) return
    // Remembered when it appears and not when it ends, so an intro that is skipped counts too.
    rememberMatrixIntro()
    const type = () => setTyped(count => Math.min(count + 1, typedLine.length))
    const typing = setInterval(type, typingTime / typedLine.length)
    const ending = setTimeout(() => setShown(false), shownTime)
    // The key or press that ends the intro has no other effect.
    const skip = (event: Event) => {
      event.preventDefault()
      event.stopImmediatePropagation()
      setShown(false)
    }
    const stopKeys = onKeyLayer("first", skip, { composing: "pass" })
    const press = (event: Event) => {
      // The click listener isn't removed by the effect's cleanup, which runs as soon as skip hides
      // the intro and so before the click. It goes after one click, or after clickDelay if none
      // comes.
      skip(event)
      // On touch screens the click follows later, when it would reach the page below.
      addEventListener("click", skip, { capture: true, once: true })
      setTimeout(() => removeEventListener("click", skip, { capture: true }), clickDelay)
    }
    // Capturing on the window gets the press before the page's own handlers.
    addEventListener("pointerdown", press, { capture: true })
    return () => {
      clearInterval(typing)
      clearTimeout(ending)
      stopKeys()
      removeEventListener("pointerdown", press, { capture: true })
    }
  }, [isShown])
  if (!isShown) return null
  return (
    <div
      data-matrix-intro=""
      className="fixed inset-0 z-100 grid place-content-center gap-2 bg-black p-6 text-2xl text-primary"
      style={{ fontFamily: "var(--app-font-heading)" }}
    >
      <p style={{ textShadow: "var(--matrix-glow)" }}>
        {typedLine.slice(0, typed)}
        <span aria-hidden>█</span>
      </p>
      {otherLines.map(line => (
        <p
          key={line}
          className="text-muted-foreground transition-opacity duration-300"
          style={{ opacity: typed < typedLine.length ? 0 : 1 }}
        >
          {line}
        </p>
      ))}
      <p
        className="absolute right-5 bottom-4 text-xs text-muted-foreground"
        style={{ fontFamily: "var(--app-font-sans)" }}
      >
        {translate("themeMenu.matrixIntroSkip")}
      </p>
    </div>
  )
}

const idleTime = 10_000

const signsOfLife = ["pointermove", "pointerdown", "keydown", "wheel"]

const MatrixRainTrigger = () => {
  const [isRaining, setRaining] = useState(false)
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    // Any sign of life ends the rain and starts the countdown again. setTimeout passes its third
    // argument on, so this calls setRaining(true).
    const wait = () => {
      setRaining(false)
      clearTimeout(timer)
      timer = setTimeout(setRaining, idleTime, true)
    }
    // Starts the first countdown, for a user who does nothing after the mount.
    wait()
    const listening = new AbortController()
    for (const type of signsOfLife) {
      // Capturing hears events even if the page stops them later, and passive listeners can't hold
      // up scrolling. The one signal removes them all.
      addEventListener(type, wait, { capture: true, passive: true, signal: listening.signal })
    }
    return () => {
      listening.abort()
      clearTimeout(timer)
    }
  }, [])
  return isRaining ? <MatrixRain /> : null
}

/**
 * The intro is mounted under any theme and decides for itself. The idle listeners exist only while
 * all four conditions hold, and unmounting the trigger stops a running rain.
 */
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
