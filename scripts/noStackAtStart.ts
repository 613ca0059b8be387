import type { Plugin } from "vite"

const stackCheck = /let \{ stack \} = new Error\("\/"\);/

/**
 * The editor's package tells browsers apart by a stack trace. For that the browser reads the whole
 * script a second time, in the middle of the start, which costs a tenth of a second and a multiple of
 * it on a phone. What the package does for one browser suits all of them.
 */
export const noStackAtStart = (): Plugin => ({
  name: "no-stack-at-start",
  apply: "build",
  transform(code, id) {
    if (!id.includes("/prosemirror-model/dist/")) return null
    if (!stackCheck.test(code)) this.warn("prosemirror-model no longer asks for a stack trace")
    return { code: code.replace(stackCheck, 'const stack = "\\n at ";'), map: null }
  },
})
