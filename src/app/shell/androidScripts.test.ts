// @vitest-environment happy-dom
import { readdirSync, readFileSync } from "node:fs"
import { expect, test, vi } from "vitest"

const readScript = (name: string) => readFileSync(`public/native-a1/${name}.js`, "utf8")

test("the scripts also work in the page that somebody has signed in on", () => {
  vi.stubGlobal("morviAndroid", { postMessage: vi.fn() })
  // The scripts take `location` as a parameter here, which hides the global one, so each runs as
  // if on the sign-in address.
  for (const name of ["appearance", "download", "navigation", "viewport"])
    new Function("location", readScript(name))(
      new URL("https://notes.example/app/sign-in?language=en"),
    )
  expect(window).toMatchObject({
    morviReportAppearance: expect.any(Function),
    morviAttachmentAck: expect.any(Function),
    morviDismissOverlay: expect.any(Function),
  })
  expect(document.getElementById("morvi-android-viewport")).not.toBeNull()
})

test("a web view whose viewport units stay at nothing knows every class that uses them", () => {
  // Finds whole class names between quotes or spaces: `max-h-[60vh]` matches through `0vh`,
  // `h-dvh` through `-dvh`.
  const heights = /(?<=["'\s])[^"'\s]*(?:\d[ds]?vh\b|-dvh)[^"'\s]*(?=["'\s])/g
  const used = readdirSync("src", { recursive: true, encoding: "utf8" })
    .filter(path => path.endsWith(".tsx"))
    .flatMap(path => readFileSync(`src/${path}`, "utf8").match(heights) ?? [])
  const script = readScript("viewport")
  // Proves that the search found something; with an empty list the check below would pass without
  // testing anything.
  expect(used).toContain("max-h-[60vh]")
  // The script knows the application's frame, which has this class, by its place.
  expect(used.filter(name => name !== "h-dvh" && !script.includes(`"${name}"`))).toEqual([])
})
