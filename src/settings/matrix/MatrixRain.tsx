/*
 * Paints columns of falling random glyphs on a canvas that fills the window, with a mask that
 * leaves the centre clear. The effect starts an animation frame loop on mount, and the function it
 * gets back stops the loop and the resize listener on unmount. `begin` and `draw` share the list
 * of row numbers, one for each column, so `begin` has to run before the first frame.
 */
import { useEffect, useRef } from "react"

const katakana = Array.from({ length: 45 }, (_, index) => String.fromCharCode(0xff71 + index))
const matrixGlyphs = [...katakana, ..."0123456789Z:.=*+-<>¦"]

const size = 18
const frameTime = 55
const fadeTime = 2000

const randomGlyph = (): string => matrixGlyphs[Math.floor(Math.random() * matrixGlyphs.length)]!

/** Answers what ends it. */
const startRain = (canvas: HTMLCanvasElement): (() => void) => {
  const context = canvas.getContext("2d")
  if (!context) return () => {}
  /** How far each column has fallen. */
  let rows: number[] = []
  const begin = () => {
    // The bitmap is counted in device pixels, and the scale below lets the rest of the code count
    // in CSS pixels. Setting the width resets the context, so scale, font and alignment must be
    // set again after it, and scales don't pile up over several resizes.
    canvas.width = innerWidth * devicePixelRatio
    canvas.height = innerHeight * devicePixelRatio
    context.scale(devicePixelRatio, devicePixelRatio)
    context.font = `${size}px "Share Tech Mono", monospace`
    context.textAlign = "center"
    const columns = Math.ceil(innerWidth / size)
    // Columns start between row 0 and row -59, so that they come in one after another.
    rows = Array.from({ length: columns }, () => -Math.floor(Math.random() * 60))
  }
  const drawColumn = (row: number, column: number): number => {
    const x = size * column + size / 2
    const y = row * size
    context.fillStyle = "#0d9a38"
    context.fillText(randomGlyph(), x, y - size)
    context.fillStyle = "#d6ffe0"
    context.fillText(randomGlyph(), x, y)
    // A column below the edge goes back to the top with a chance of 2.5% per step, which keeps the
    // columns apart.
    return y > innerHeight && Math.random() > 0.975 ? 0 : row + 1
  }
  let lastDrawn = 0
  let frame = 0
  const draw = (time: number) => {
    // Requested before the early return below; otherwise the first skipped frame would end the
    // loop.
    frame = requestAnimationFrame(draw)
    if (time - lastDrawn < frameTime) return
    lastDrawn = time
    // What was drawn before fades away below this.
    context.fillStyle = "rgb(1 5 1 / 14%)"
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

/** Falls around the note, not over it. */
export const MatrixRain = () => {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    canvas.current!.animate({ opacity: [0, 1] }, fadeTime)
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
