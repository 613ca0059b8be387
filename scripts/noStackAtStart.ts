import type { Plugin } from "vite"

const stackCheck = /let \{ stack \} = new Error\("\/"\);/

/**
 * The editor's package tells browsers apart by a stack trace. For that the browser reads the whole
 * script a second time during start, which takes a tenth of a second, and much longer on a phone. All
 * browsers can do without the distinction.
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
