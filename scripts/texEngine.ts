/** Makes the library of the TeX engine run in browsers. */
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
        // The library only needs metrics from this package. The rest of the package is under the
        // GPL and must not be shipped.
        { find: /^@prinsss\/dvi2html$/, replacement: metrics },
        // Otherwise the import would mean Node's own module.
        { find: /^buffer$/, replacement: "buffer/index.js" },
      ],
    },
  }),
})
