/** Small files for notes, made without additional tools. */
import type { Page } from "playwright-core"

export interface TestFile {
  readonly name: string
  readonly mimeType: string
  readonly buffer: Buffer
}

/** Draws a picture of this size in the browser. */
export const drawPicture = async (page: Page, w: number, h: number): Promise<TestFile> => {
  // The picture leaves the browser as a data address, since evaluate gives back only values that
  // can be serialised.
  const address = await page.evaluate(
    ([width, height]) => {
      const canvas = Object.assign(document.createElement("canvas"), { width, height })
      const context = canvas.getContext("2d")!
      const sky = context.createLinearGradient(0, 0, width!, height!)
      sky.addColorStop(0, "#274b7a")
      sky.addColorStop(1, "#f2a65a")
      context.fillStyle = sky
      context.fillRect(0, 0, width!, height!)
      return canvas.toDataURL("image/png")
    },
    [w, h],
  )
  // Only what stands behind the comma is data; the part before it names the type and the encoding.
  const buffer = Buffer.from(address.split(",")[1]!, "base64")
  return { name: `picture ${w}.png`, mimeType: "image/png", buffer }
}

/** Records half a second of video in the browser. */
export const recordVideo = async (page: Page, w: number, h: number): Promise<TestFile> => {
  const bytes = await page.evaluate(
    async ([width, height]) => {
      const canvas = Object.assign(document.createElement("canvas"), { width, height })
      const context = canvas.getContext("2d")!
      const recorder = new MediaRecorder(canvas.captureStream(30), { mimeType: "video/webm" })
      const parts: Blob[] = []
      recorder.ondataavailable = ({ data }) => parts.push(data)
      recorder.start()
      // Twenty rounds of 30 milliseconds take at least 600. Each paints another colour, because a
      // canvas that does not change gives the stream no new frames.
      for (let frame = 0; frame < 20; frame++) {
        context.fillStyle = `hsl(${frame * 12} 60% 45%)`
        context.fillRect(0, 0, width!, height!)
        await new Promise(resolve => setTimeout(resolve, 30))
      }
      // The recorder hands over its last data before the stop event, so parts is complete once
      // this resolves.
      await new Promise(resolve => {
        recorder.onstop = resolve
        recorder.stop()
      })
      return [...new Uint8Array(await new Blob(parts).arrayBuffer())]
    },
    [w, h],
  )
  return { name: "clip.webm", mimeType: "video/webm", buffer: Buffer.from(bytes) }
}

/** Three seconds of silence as a sound file. */
export const silence = (): TestFile => {
  const rate = 8000
  // In 8-bit sound, silence is the middle value 128, not zero. Three seconds make 24000 bytes.
  const samples = Buffer.alloc(rate * 3, 128)
  const head = Buffer.alloc(44)
  head.write("RIFF", 0)
  // The size of the file without its first 8 bytes: 36 + 24000 = 24036.
  head.writeUInt32LE(36 + samples.length, 4)
  head.write("WAVEfmt ", 8)
  head.writeUInt32LE(16, 16)
  head.writeUInt16LE(1, 20)
  head.writeUInt16LE(1, 22)
  head.writeUInt32LE(rate, 24)
  // Bytes per second equal the rate, because one channel with 8 bits needs one byte per sample.
  head.writeUInt32LE(rate, 28)
  head.writeUInt16LE(1, 32)
  head.writeUInt16LE(8, 34)
  head.write("data", 36)
  head.writeUInt32LE(samples.length, 40)
  return { name: "memo.wav", mimeType: "audio/wav", buffer: Buffer.concat([head, samples]) }
}

/**
 * An empty text is allowed and gives a buffer of zero bytes.
 */
export const textFile = (name: string, mimeType: string, text: string): TestFile => ({
  name,
  mimeType,
  buffer: Buffer.from(text),
})
