import { fileURLToPath } from "node:url"
import tailwindcss from "@tailwindcss/vite"
import react from "@vitejs/plugin-react"

const page = (name: string) => fileURLToPath(new URL(name, import.meta.url))

/** Serves pages that show single parts of the application, for developers and browser tests. */
export default {
  plugins: [react(), tailwindcss()],
  build: {
    // What the browser tests open.
    rolldownOptions: { input: [page("editor.html"), page("outline.html")] },
    // Errors on the page name its functions.
    minify: false,
  },
}
