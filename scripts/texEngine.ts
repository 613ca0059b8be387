/** Lets the library of the TeX engine run in a browser. */
import { fileURLToPath } from "node:url"
import type { Plugin } from "vite"

const metrics = fileURLToPath(
  new URL("../src/outline/kinds/code/tikz/texMetrics.ts", import.meta.url),
)

export const texEngine = (): Plugin => ({
  name: "tex-engine",
  config: () => ({
    resolve: {
      alias: [
        // It asks this package for metrics only; the rest of it is under the GPL and must not ship.
        { find: /^@prinsss\/dvi2html$/, replacement: metrics },
        // Else it would be taken for Node's own.
        { find: /^buffer$/, replacement: "buffer/index.js" },
      ],
    },
  }),
})
